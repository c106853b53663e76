import type { FilePicker } from '@/platform/ports';

/** One byte more than any firmware may have: its own check then refuses the file in its own words. */
const maxBytes = 3 * 1024 * 1024 + 1;

export const webFilePicker: FilePicker = {
  async pick(extension) {
    const file = await chooseFile(extension);
    return file && new Uint8Array(await file.slice(0, maxBytes).arrayBuffer());
  },
};

function chooseFile(extension: 'bin' | 'fwpkg'): Promise<File | null> {
  const input = document.createElement('input');
  input.type = 'file';
  // Android does not know packages and would show them greyed out.
  if (extension === 'bin') input.accept = '.bin';
  return new Promise((resolve) => {
    input.addEventListener('change', () => resolve(input.files?.[0] ?? null));
    input.addEventListener('cancel', () => resolve(null));
    input.click();
  });
}
