/** As much of the library as the shell uses; it comes without types. */
declare module "x11" {
  // One shape serves for all kinds of event, so a handler goes by `name` before it relies on an
  // optional field.
  export interface XEvent {
    readonly name: string;
    /** The window that the event is about. */
    readonly wid: number;
    /**
     * For CreateNotify this is the window that the new one was created in, by which the event
     * finds its listener; for ReparentNotify it is the new parent.
     */
    readonly parent?: number;
    /** The name of a changed property. */
    readonly atom?: number;
    readonly width?: number;
    readonly height?: number;
  }

  export interface XProperty {
    readonly data: Buffer;
  }

  export interface XPoint {
    readonly destX: number;
    readonly destY: number;
  }

  type Callback<Value> = (failure: Error | null, value: Value) => void;
  type Values = Readonly<Record<string, number>>;

  export interface XClient {
    readonly atoms: Readonly<Record<string, number>>;
    /**
     * Once unreferenced, the open connection no longer keeps the process running.
     */
    readonly stream: { unref(): void };
    /**
     * The ID is chosen on the client's side, so requests can name a window without waiting for the
     * server.
     */
    AllocID(): number;
    /**
     * Mode 0 replaces the old value. The format is the number of bits in an item: 8 for the class
     * string, 32 for atoms and hints.
     */
    ChangeProperty(
      mode: number,
      window: number,
      name: number,
      type: number,
      format: 8 | 16 | 32,
      data: Buffer | string,
    ): void;
    /**
     * An event mask replaces the one this client had set on the window, so 0 ends those events.
     */
    ChangeWindowAttributes(window: number, values: Values): void;
    ConfigureWindow(window: number, values: Values): void;
    CreateWindow(
      id: number,
      parent: number,
      x: number,
      y: number,
      width: number,
      height: number,
      borderWidth: number,
      depth: number,
      kind: number,
      visual: number,
      values: Values,
    ): void;
    DestroyWindow(window: number): void;
    GetProperty(
      remove: number,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      done: Callback<XProperty>,
    ): void;
    InternAtom(onlyExisting: boolean, name: string, done: Callback<number>): void;
    MapWindow(window: number): void;
    ReparentWindow(window: number, parent: number, x: number, y: number): void;
    SetInputFocus(window: number, revertTo: number): void;
    TranslateCoordinates(from: number, to: number, x: number, y: number, done: Callback<XPoint>): void;
    UnmapWindow(window: number): void;
    on(event: "event", listener: (event: XEvent) => void): void;
    on(event: "error", listener: () => void): void;
    require(name: "shape", done: Callback<XShape>): void;
  }

  export interface XShape {
    /**
     * Operation 0 replaces the shape, and kind 0 is the bounding one, so an empty list leaves
     * nothing of the window to see.
     */
    Rectangles(
      operation: number,
      kind: number,
      window: number,
      x: number,
      y: number,
      rectangles: readonly (readonly [x: number, y: number, width: number, height: number])[],
    ): void;
  }

  export interface XDisplay {
    readonly client: XClient;
    readonly screen: readonly { readonly root: number }[];
  }

  const library: {
    createClient(options: { readonly display: string | undefined }, done: Callback<XDisplay>): void;
    readonly eventMask: Readonly<
      Record<"FocusChange" | "PropertyChange" | "StructureNotify" | "SubstructureNotify", number>
    >;
  };
  export default library;
}
