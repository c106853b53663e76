type LicenseText = () => Promise<string>;

const registry: LicenseText[] = [];

function registerLicense(text: LicenseText): void {
  registry.push(text);
}

/** The notices of everything that is delivered with the console. */
export function licenseTexts(): Promise<string[]> {
  return Promise.all(registry.map((text) => text()));
}

const fontNotices = [
  'PT Mono\nCopyright © 2010 ParaType Inc., ParaType Ltd. All rights reserved.\nReserved font names: "PT Sans", "PT Serif", "PT Mono", "ParaType".',
  'Martian Mono\nCopyright 2020 The Martian Mono Project Authors (https://github.com/evilmartians/mono)',
];

/** `readAsset` is asked for the licence's text only when somebody reads the notices. */
export function registerBundledFontLicenses(readAsset: (path: string) => Promise<string>): void {
  registerLicense(async () => `${[...fontNotices, await readAsset('/fonts/OFL-1.1.txt')].join('\n\n')}\n`);
}
