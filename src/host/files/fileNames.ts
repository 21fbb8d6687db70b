import path from "node:path";
import { isBareFileName } from "@corvane/client-sdk/files/paths.ts";

/** Whether this system takes the name for a file's own, and for nothing beside: Windows knows drives. */
export const isFileName = (name: string): boolean => isBareFileName(name) && path.basename(name) === name;
