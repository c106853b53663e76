/*
 * Gives browser tests a signed-in user: an in-memory platform, the session and workspace
 * controllers on top of it, and a render helper that supplies theme, platform context and
 * overlays. Controllers reach the server through the platform's HTTP client, while `control` calls
 * the `/__range/` endpoints directly. Both send the same `x-range-world` header, which is what
 * makes a fault set by `play` meet the requests of this tablet. Tests start from `signedIn`, since
 * the constructor is private and leaves nobody logged in.
 */
import CssBaseline from '@mui/material/CssBaseline';
import { ThemeProvider } from '@mui/material/styles';
import type { ReactNode } from 'react';
import { type RenderResult, render } from 'vitest-browser-react';
import { AppTheme } from '@/core/theme/app-theme';
import { OverlayHost, overlays, PlatformContext } from '@/core/ui';
import { RangeSessionController } from '@/features/auth/application/session-controller';
import type { HttpClient } from '@/platform/ports';
import { createMemoryPlatform } from '@/platform/sim/memory';
import { createFetchClient } from '@/platform/web/http';
import { RangeWorkspaceController } from '../application/workspace-controller';

export const password = 'range-dev-2025';

/** A person at a tablet in the browser of the tests. The simulated range behind it is that of this tablet alone. */
export class ScreenTablet {
  /**
   * The random id is drawn once per instance, and every request of the tablet has to carry it.
   */
  private readonly headers = { 'x-range-world': crypto.randomUUID(), 'content-type': 'application/json' };
  readonly platform;
  readonly session: RangeSessionController;
  readonly workspace: RangeWorkspaceController;

  private constructor() {
    const server = createFetchClient({ [__API_ORIGIN__]: location.origin });
    const http: HttpClient = {
      // The tablet's headers are spread last, so they win over a header of the same name in the
      // request.
      send: (request) => server.send({ ...request, headers: { ...request.headers, ...this.headers } }),
    };
    this.platform = createMemoryPlatform({ http });
    this.session = new RangeSessionController(this.platform);
    this.workspace = new RangeWorkspaceController({ ...this.platform, session: this.session });
  }

  static async signedIn(name: string): Promise<ScreenTablet> {
    // The overlays are shared by the whole module, so one left open by an earlier test would show
    // up in this one.
    overlays.clear();
    const tablet = new ScreenTablet();
    const email = `${name}@range.test`;
    // The order counts: the address is confirmed before the login, and the workspace is
    // initialized last because it works with the session.
    await tablet.control('confirm', { email });
    await tablet.session.initialize();
    await tablet.session.login({ email, password });
    await tablet.workspace.initialize();
    return tablet;
  }

  /** Plays faults on the server. */
  play(switches: object): Promise<void> {
    return this.control('switches', switches);
  }

  show(screen: ReactNode) {
    return render(this.around(screen));
  }

  /**
   * Wraps the screen in the same providers as `show`, so React finds the same tree and keeps the
   * state of the mounted components.
   */
  redraw({ rerender }: RenderResult, screen: ReactNode) {
    return rerender(this.around(screen));
  }

  private around(screen: ReactNode) {
    return (
      <ThemeProvider theme={AppTheme.dark}>
        <CssBaseline />
        <PlatformContext value={this.platform}>
          {screen}
          <OverlayHost />
        </PlatformContext>
      </ThemeProvider>
    );
  }

  private async control(name: string, body: object): Promise<void> {
    await fetch(`/__range/${name}`, { method: 'POST', headers: this.headers, body: JSON.stringify(body) });
  }
}
