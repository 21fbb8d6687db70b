import { once } from "node:events";
import { connect, createServer, type AddressInfo, type Socket } from "node:net";

/** A connection to the control plane that a test can have swallow everything, as a lost network does. */
export async function startConnection() {
  const sockets = new Set<Socket>();
  const connection = {
    target: "",
    isLost: false,
    /** What is sent still arrives, but no answer comes back. */
    isMute: false,
    address: "",
    /** Sees what is sent, in the pieces in which it arrives. */
    onSent: (_text: string): void => undefined,
  };
  const track = (socket: Socket) => {
    sockets.add(socket);
    socket.on("error", () => undefined).on("close", () => sockets.delete(socket));
  };
  const server = createServer((client) => {
    track(client);
    if (connection.isLost) return void client.resume();
    const { host, hostname, port } = new URL(connection.target);
    const upstream = connect(Number(port), hostname);
    track(upstream);
    // The control plane accepts only requests to its own address.
    const toTarget = (data: Buffer) =>
      Buffer.from(
        data.toString("latin1").replaceAll(connection.address.slice("http://".length), host),
        "latin1",
      );
    client.on("data", (data: Buffer) => {
      connection.onSent(data.toString("latin1"));
      if (!connection.isLost) upstream.write(toTarget(data));
    });
    upstream.on("data", (data) => connection.isLost || connection.isMute || client.write(data));
    client.on("close", () => upstream.destroy());
    upstream.on("close", () => connection.isLost || client.end());
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  connection.address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return Object.assign(connection, {
    /** The network is back; what was under way is lost. */
    restore() {
      connection.isLost = connection.isMute = false;
      for (const socket of sockets) socket.destroy();
    },
    [Symbol.dispose]() {
      server.close();
      for (const socket of sockets) socket.destroy();
    },
  });
}
