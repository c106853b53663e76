/*
 * Registers tests that are shared by whatever implements the ports for network, lifecycle, links
 * and application info. The caller hands over the implementation together with levers that play
 * the outside world. A test pulls a lever and compares what listeners or returned promises tell.
 * The lifecycle stage is prepared anew in each test, while the other objects are given once.
 */
import { expect, it, vi } from 'vitest';
import type { AppInfo, AppLifecycle, LinkOpener, NetworkMonitor } from '@/platform/ports';

interface NetworkStage {
  readonly network: NetworkMonitor;
  setOnline(online: boolean): void;
}

export function networkContract({ network, setOnline }: NetworkStage): void {
  it('tells of changes only, to each subscriber until it leaves', () => {
    const heard: string[] = [];
    // An entry joins the listener's name with whether no network is left, so going offline is
    // heard as `first true` and coming back as `second false`.
    const listen = (name: string) =>
      network.onChange(
        (interfaces) => heard.push(`${name} ${interfaces.every((entry) => entry === 'none')}`),
        () => undefined,
      );
    const leaveFirst = listen('first');
    const leaveSecond = listen('second');
    expect(heard).toEqual([]);
    setOnline(false);
    leaveFirst();
    // Leaving a second time must do nothing: the other listener still has to hear the next change.
    leaveFirst();
    setOnline(true);
    leaveSecond();
    setOnline(false);
    expect(heard).toEqual(['first true', 'second true', 'second false']);
  });
}

interface LifecycleStage {
  readonly lifecycle: AppLifecycle;
  setForeground(foreground: boolean): void;
  pressBack(): Promise<void>;
}

export function lifecycleContract(prepare: () => LifecycleStage): void {
  it('tells when the application goes and returns', () => {
    const { lifecycle, setForeground } = prepare();
    const heard: boolean[] = [];
    // The property is read inside the callback, so it must already hold the new value when
    // listeners are told; each change gives two equal entries.
    const leave = lifecycle.onResumed((resumed) => heard.push(resumed, lifecycle.resumed));
    setForeground(false);
    setForeground(true);
    leave();
    setForeground(false);
    setForeground(true);
    expect(heard).toEqual([false, false, true, true]);
  });

  it('offers the back gesture to the newest first, press after press', async () => {
    const { lifecycle, pressBack } = prepare();
    const page = vi.fn(() => true);
    // False passes the gesture on, so the page hears the first press too. Once the sheet has left,
    // two more presses make three for the page and still one for the sheet.
    const sheet = vi.fn(() => false);
    const leavePage = lifecycle.onBack(page);
    const leaveSheet = lifecycle.onBack(sheet);
    await pressBack();
    expect([page, sheet].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
    expect(sheet.mock.invocationCallOrder[0]).toBeLessThan(page.mock.invocationCallOrder[0] ?? 0);
    leaveSheet();
    await pressBack();
    await pressBack();
    expect([page, sheet].map(({ mock }) => mock.calls.length)).toEqual([3, 1]);
    leavePage();
  });
}

export function linksContract(links: LinkOpener, setAllowed: (allowed: boolean) => void): void {
  it('tells whether the address was taken', async () => {
    setAllowed(true);
    expect(await links.open('https://update.invalid/privacy.html')).toBe(true);
    setAllowed(false);
    expect(await links.open('https://update.invalid/privacy.html')).toBe(false);
  });
}

export function infoContract(info: AppInfo): void {
  it('has a version and a name for the device: without them nobody can sign in', async () => {
    const { version, build } = await info.package();
    expect(version).toMatch(/^\d+\.\d+\.\d+$/);
    expect(build).toMatch(/^\d+$/);
    const { manufacturer, model } = await info.device();
    expect(`${manufacturer} ${model}`.trim()).not.toBe('');
  });
}
