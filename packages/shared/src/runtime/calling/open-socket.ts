/** What is used of a WebSocket, the browser's or that of the `ws` library. */
interface TextSocket {
  onopen: ((event: never) => unknown) | null;
  onmessage: ((event: never) => unknown) | null;
  onerror: ((event: never) => unknown) | null;
  onclose: ((event: never) => unknown) | null;
  send(text: string): void;
  close(): void;
}

export interface SocketCallbacks {
  onOpen(): void;
  onMessage(text: string): void;
  onUnreachable(): void;
  onClose(): void;
}

export interface SocketHandle {
  send(text: string): void;
  close(): void;
}

/** Opens a socket that carries texts. Node has no WebSocket of its own, so each half brings one. */
export function openSocket(
  url: string,
  callbacks: SocketCallbacks,
  WebSocket: new (url: string) => TextSocket,
): SocketHandle {
  const socket = new WebSocket(url);
  socket.onopen = () => callbacks.onOpen();
  socket.onmessage = ({ data }: { readonly data: unknown }) => {
    if (typeof data === "string") callbacks.onMessage(data);
  };
  socket.onerror = () => callbacks.onUnreachable();
  socket.onclose = () => callbacks.onClose();
  return { send: (text) => socket.send(text), close: () => socket.close() };
}
