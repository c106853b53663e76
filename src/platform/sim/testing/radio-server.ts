/*
 * Connects a simulated range and its client through a real WebSocket on this machine, for tests.
 * The server hands each page that connects to a RadioSocket, and the client is the same SocketAir
 * that a page uses.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { RadioSocket } from '@sim/radio/radio-socket';
import { WebSocket as NodeSocket, WebSocketServer } from 'ws';
import type { RadioAir } from '../radio-air';
import { SocketAir } from '../socket-air';

/** Puts a simulated range behind a socket, as the development server does. */
export async function serveRadio(air: RadioAir, port = 0) {
  const server = createServer();
  const sockets = new WebSocketServer({ server });
  sockets.on('connection', (page) => new RadioSocket(page, air));
  // Port 0 lets the system choose a free one, which can be read only once the server listens.
  await once(server.listen(port), 'listening');
  const stop = () => {
    // Closing the server alone would leave the open connections standing.
    for (const page of sockets.clients) page.terminate();
    server.close();
  };
  return { port: (server.address() as AddressInfo).port, stop };
}

export function pageRadio(port: number): SocketAir {
  // In a browser each message is an event of its own, too.
  const open = () => new NodeSocket(`ws://localhost:${port}`, { allowSynchronousEvents: false });
  return new SocketAir(() => open() as unknown as WebSocket);
}

export async function radioOverSocket(air: RadioAir) {
  const { port, stop } = await serveRadio(air);
  const radio = pageRadio(port);
  const end = () => {
    // The client goes first; otherwise it would take the server's end for a failure and try to
    // reopen.
    radio.close();
    stop();
  };
  return { radio, end };
}
