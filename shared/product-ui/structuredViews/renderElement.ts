/*
 * Builds the React tree of a view from its flat table of elements, following child keys down from
 * the given key with one shared state. An undefined child makes its parent undefined too, so a
 * misfit deep down reaches the root.
 */
import {
  resolveElementProps,
  type JsonRenderSpec,
  type JsonRenderState,
} from "@corvane/client-sdk/structuredViews/catalog.ts";
import { createElement, type FunctionComponent, type ReactNode } from "react";
import { viewRegistry } from "./registry.tsx";

/** Undefined when any element's properties don't fit: half a view could mislead. */
export function renderElement(
  spec: Pick<JsonRenderSpec, "elements">,
  key: string,
  state: JsonRenderState,
): ReactNode {
  const element = spec.elements[key];
  const props = element && resolveElementProps(element, state);
  const children = element?.children?.map((child) => renderElement(spec, child, state)) ?? [];
  if (!element || !props || children.includes(undefined)) return undefined;
  return createElement(viewRegistry[element.type] as FunctionComponent, { ...props, key }, children);
}
