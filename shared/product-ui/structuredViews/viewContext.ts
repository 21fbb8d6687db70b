import type { JsonRenderState } from "@corvane/client-sdk/structuredViews/catalog.ts";
import { createContext } from "react";

/** What the surrounding screen does with a view's buttons. Without either, they are disabled. */
export interface ViewHost {
  /** Addressed by the button's label. */
  readonly actions?: {
    readonly enabled: (label: string) => boolean;
    readonly invoke: (label: string, button: HTMLButtonElement) => void;
  };
  /** Receives the whole state when a button is pressed and there are no `actions`. */
  readonly onData?: (state: JsonRenderState) => void;
}

export const ViewHostContext = createContext<ViewHost>({});

interface View {
  readonly readOnly: boolean;
  readonly state: JsonRenderState;
  readonly setField: (name: string, value: string) => void;
}

export const ViewContext = createContext<View>({ readOnly: true, state: {}, setField: () => {} });
