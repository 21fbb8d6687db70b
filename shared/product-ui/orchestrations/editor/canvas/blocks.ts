import { createContext } from "react";

/** Below this zoom nodes are only blocks. */
export const BLOCKS_ZOOM = 0.25;

/**
 * True while nobody has been near enough to read anything since the canvas was opened: what nodes say, and the room
 * around edges in which they react to the pointer, isn't made before.
 */
export const BlocksContext = createContext(false);
