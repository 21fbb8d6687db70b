import x11, { type XClient, type XDisplay, type XEvent, type XShape } from "x11";

const ATOMS = [
  "WM_DELETE_WINDOW",
  "WM_PROTOCOLS",
  "_MOTIF_WM_HINTS",
  "_NET_WM_STATE",
  "_NET_WM_STATE_ABOVE",
  "_NET_WM_STATE_SKIP_PAGER",
  "_NET_WM_STATE_SKIP_TASKBAR",
];

export interface XConnection {
  readonly client: XClient;
  readonly root: number;
  readonly shape: XShape;
  /** By name: the library's, and the window manager's. */
  readonly atom: (name: string) => number;
  /** By the window that an event is about. */
  readonly listeners: Map<number, (event: XEvent) => void>;
}

/** Turns a request of the library, which takes its callback last, into a promise. */
export const ask = <Value>(
  request: (done: (failure: Error | null, value: Value) => void) => void,
): Promise<Value> =>
  new Promise((resolve, reject) => {
    request((failure, value) => (failure ? reject(failure) : resolve(value)));
  });

export async function connect(display: string): Promise<XConnection> {
  const { client, screen } = await ask<XDisplay>((done) => x11.createClient({ display }, done));
  client.stream.unref();
  // A window may be gone by the time that a request for it arrives.
  client.on("error", () => undefined);
  const shape = await ask<XShape>((done) => client.require("shape", done));
  const atoms = new Map(Object.entries(client.atoms));
  for (const name of ATOMS) atoms.set(name, await ask((done) => client.InternAtom(false, name, done)));
  const listeners = new Map<number, (event: XEvent) => void>();
  client.on("event", (event) => {
    listeners.get((event.name === "CreateNotify" && event.parent) || event.wid)?.(event);
  });
  return { client, root: screen[0]?.root ?? 0, shape, atom: (name) => atoms.get(name) ?? 0, listeners };
}
