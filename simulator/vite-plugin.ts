/*
 * Connects the simulated range to Vite's development server through HTTP requests, radio sockets
 * and a welcome line in the log. Each hook loads the simulator through Vite when it needs it, and
 * requests the range does not serve go on to Vite.
 */
import type { Plugin, ViteDevServer } from 'vite';

// The Vite configuration imports this file: everything else of the simulator is loaded through the running server.

const RADIO_PATH = '/__range/radio';

type DevServerModule = typeof import('./dev-server');

/** Puts the simulated range behind the development server. No build contains any of it. */
export function rangeSimulator(): Plugin {
  return {
    name: 'range-simulator',
    apply: 'serve',
    configureServer(server) {
      // Registered directly in the hook, this runs before Vite's own middlewares, whose page
      // fallback could otherwise answer first.
      server.middlewares.use((request, response, next) => {
        load(server)
          .then((range) => range.serveRange(request, response))
          .then((served) => served || next())
          .catch(next);
      });
      server.httpServer?.on('upgrade', (request, socket, head) => {
        // Vite's hot-reload socket can arrive at the same HTTP server, so other upgrades stay
        // untouched.
        if (!request.url?.startsWith(RADIO_PATH)) return;
        load(server)
          .then((range) => range.serveRadio(request, socket, head))
          .catch(() => socket.destroy());
      });
      server.httpServer?.once('listening', () => {
        if (process.env.VITEST) return;
        load(server)
          .then((range) => setTimeout(() => server.config.logger.info(range.welcome(originOf(server))), 100))
          .catch((error) => server.config.logger.error(String(error?.stack ?? error)));
      });
    },
  };
}

function load(server: ViteDevServer): Promise<DevServerModule> {
  // Vite keeps the module until an edit invalidates it, so loading per request stays cheap.
  return server.ssrLoadModule('/simulator/dev-server.ts') as Promise<DevServerModule>;
}

function originOf(server: ViteDevServer): string {
  const address = server.httpServer?.address();
  // The bound port counts: with 5173 taken, Vite may listen on 5174.
  const port = typeof address === 'object' && address ? address.port : server.config.server.port;
  return `${server.config.server.https ? 'https' : 'http'}://localhost:${port}`;
}
