import { bridgeExtension } from "../extension.ts";

export const petDraggingBridge = bridgeExtension("digitalCompanion", ({ setPetDragging }) => ({
  setPetDragging,
}));
