/*
 * Gives HTTP client tests a server whose path decides how it behaves: echo, a body of a chosen
 * size, a redirect, a late answer or none. `contractServer` works on plain request and response
 * objects and can be called without a network. The plugin puts it behind Vite's server: it turns
 * the Node request into such an object and writes the result back.
 */
import type { IncomingMessage } from 'node:http';
import type { SimRequest, SimResponse } from '@sim/server/range-server';
import type { Plugin } from 'vite';

/** A server that answers in every way an HTTP client must cope with. */
export const contractPath = '/__contract/';

const text = (status: number, content: string, headers: Record<string, string> = {}): SimResponse => ({
  status,
  headers: { 'content-type': 'text/plain', ...headers },
  body: new TextEncoder().encode(content),
});

export const contractServer = {
  async handle({ method, url, headers, body }: SimRequest): Promise<SimResponse | 'dropped'> {
    const { pathname, searchParams } = new URL(url, 'https://range.invalid');
    switch (pathname.slice(contractPath.length)) {
      case 'echo': {
        // Header names are looked up in lower case, as Node delivers them; a caller without Node
        // must pass them that way too.
        const heard = { method, authorization: headers['x-authorization'], body: new TextDecoder().decode(body) };
        return text(201, JSON.stringify(heard), { 'X-Answer': 'yes' });
      }
      case 'size':
        return text(Number(searchParams.get('status') ?? 200), 'x'.repeat(Number(searchParams.get('bytes'))));
      case 'moved':
        // The target is a working path, so a client that follows the redirect shows itself by a
        // 201.
        return text(302, '', { location: `${contractPath}echo` });
      case 'slow':
        await new Promise((resolve) => setTimeout(resolve, 1000));
        return text(200, 'late');
      default:
        return 'dropped';
    }
  },
};

/** The same server behind a real connection, and what only a connection can do. */
export function contractServerPlugin(): Plugin {
  return {
    name: 'http-contract-server',
    configureServer({ middlewares }) {
      middlewares.use(async (request, response, next) => {
        if (!request.url?.startsWith(contractPath)) return next();
        // This answer has no end, so it cannot come from `handle`, which returns a whole body. The
        // timer must stop on close, or it would go on writing for a client that has left.
        if (request.url === `${contractPath}endless`) {
          const writing = setInterval(() => response.write('x'.repeat(1000)), 5);
          response.on('close', () => clearInterval(writing));
          return;
        }
        const answer = await contractServer.handle(await requestOf(request));
        // The socket gets a line that is not HTTP and is then closed, so the client finds no valid
        // answer.
        if (answer === 'dropped') request.socket.end('no answer\r\n\r\n');
        else response.writeHead(answer.status, answer.headers).end(answer.body);
      });
    },
  };
}

async function requestOf(request: IncomingMessage): Promise<SimRequest> {
  const chunks: Uint8Array[] = [];
  for await (const chunk of request) chunks.push(chunk);
  const headers = request.headers as Record<string, string>;
  return { method: request.method ?? 'GET', url: request.url ?? '', headers, body: Buffer.concat(chunks) };
}
