/*
 * Holds the web versions of lifecycle, network, links and app info to the contracts in
 * "@/platform/contracts", and tests here what is particular to a browser. The helpers raise the
 * browser's own events or mock its functions, and the contracts use them to bring about a
 * situation. One WebLifecycle serves all lifecycle cases, so what a case leaves in the history
 * carries over to the next.
 */
import { describe, expect, it, vi } from 'vitest';
import { infoContract, lifecycleContract, linksContract, networkContract } from '@/platform/contracts/application';
import { webAppInfo, webLinks, webNetwork, webPermissions } from './application';
import { WebLifecycle } from './lifecycle';

const lifecycle = new WebLifecycle();

function touch(): void {
  document.body.dispatchEvent(new PointerEvent('pointerup', { bubbles: true }));
}

async function pressBack(): Promise<void> {
  // The listener must be there before the step back, which completes later.
  const moved = new Promise((resolve) => addEventListener('popstate', resolve, { once: true }));
  history.back();
  await moved;
}

function setForeground(foreground: boolean): void {
  vi.spyOn(document, 'visibilityState', 'get').mockReturnValue(foreground ? 'visible' : 'hidden');
  document.dispatchEvent(new Event('visibilitychange'));
}

describe('lifecycle', () => {
  lifecycleContract(() => {
    touch();
    return { lifecycle, setForeground, pressBack };
  });

  it('leaves the page when nobody wants the back gesture', async () => {
    touch();
    const go = vi.spyOn(history, 'go').mockImplementation(() => undefined);
    const leave = lifecycle.onBack(() => true);
    await pressBack();
    expect(go).not.toHaveBeenCalled();
    leave();
    // Read before the second press, which changes the state. With a backStep of 3 here, 2 steps
    // are left, and leaving takes go(-3).
    const stepsLeft = history.state.backStep - 1;
    await pressBack();
    expect(go).toHaveBeenCalledExactlyOnceWith(-stepsLeft - 1);
  });
});

describe('network', () =>
  networkContract({
    network: webNetwork,
    setOnline: (online) => dispatchEvent(new Event(online ? 'online' : 'offline')),
  }));

describe('links', () =>
  linksContract(webLinks, (allowed) => {
    vi.spyOn(window, 'open').mockReturnValue(allowed ? ({} as Window) : null);
  }));

describe('info', () => infoContract(webAppInfo));

describe('permissions', () => {
  it('knows what the browser was told', async () => {
    expect(await webPermissions.requestMicrophone()).toBe('granted');
    expect(await webPermissions.microphoneStatus()).toBe('granted');
    expect(await webPermissions.openAppSettings()).toBe(false);
  });
});
