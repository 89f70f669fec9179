/** What a client does with its socket. */
export interface ClientSocket {
  /** False when the socket is not open; nothing is sent then. */
  send(text: string): boolean;
  close(): void;
}

/** What a socket tells its client. */
export interface SocketEvents {
  open(): void;
  message(text: string): void;
  error(detail: string | undefined): void;
  /** Comes last, exactly once. */
  close(event: SocketClose): void;
}

export interface SocketClose {
  code?: number | undefined;
  reason?: string | undefined;
  wasClean: boolean;
}

export type OpenSocket = (url: string, events: SocketEvents) => ClientSocket;

/** Opens the platform's own WebSocket. */
export const openWebSocket: OpenSocket = (url, events) => {
  const socket = new WebSocket(url);
  socket.onopen = () => events.open();
  socket.onmessage = (event) => events.message(String(event.data));
  socket.onerror = (event) => {
    events.error('message' in event && typeof event.message === 'string' ? event.message : undefined);
  };
  socket.onclose = ({ code, reason, wasClean }) => events.close({ code, reason, wasClean });
  return toClientSocket(socket);
};

export function toClientSocket(socket: Pick<WebSocket, 'readyState' | 'OPEN' | 'send' | 'close'>): ClientSocket {
  return {
    send(text) {
      if (socket.readyState !== socket.OPEN) return false;
      socket.send(text);
      return true;
    },
    close: () => socket.close(),
  };
}
