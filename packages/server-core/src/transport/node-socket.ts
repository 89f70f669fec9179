import { WebSocket } from 'ws';
import { type OpenSocket, toClientSocket } from './client-socket.ts';

/** A whole session with its files is one answer, in base64. */
const MAX_ANSWER_BYTES = 256 * 1024 * 1024;

/** Opens a socket for clients in a host process, which takes larger answers than the platform's own. */
export const openNodeSocket: OpenSocket = (url, events) => {
  const socket = new WebSocket(url, { maxPayload: MAX_ANSWER_BYTES });
  socket.on('open', () => events.open());
  socket.on('message', (data) => events.message(String(data)));
  socket.on('error', (error) => events.error(error.message));
  socket.on('close', (code, reason) => events.close({ code, reason: String(reason), wasClean: code !== 1006 }));
  return toClientSocket(socket);
};
