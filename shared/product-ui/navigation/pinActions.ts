/*
 * Describes how pins are loaded and changed, and passes those functions down through a React
 * context.
 */
import type { PinPosition, ResourcePin, ResourceType } from "@corvane/client-sdk/navigation/resources.ts";
import { createContext } from "react";

type Pins = Promise<readonly ResourcePin[]>;

/** Each resolves to the user's pins afterwards. */
export interface ResourcePinActions {
  readonly load: () => Pins;
  readonly pin: (type: ResourceType, id: string) => Pins;
  readonly unpin: (type: ResourceType, id: string) => Pins;
  readonly reorder: (positions: readonly PinPosition[]) => Pins;
}

/**
 * Undefined without a provider, which useResourcePins takes to mean that pins are unavailable.
 */
export const ResourcePinActionsContext = createContext<ResourcePinActions | undefined>(undefined);
