import { act, type ReactNode } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, vi } from "vitest";

let root: Root | undefined;

/** Gives each test of the file an empty page. */
export function useTestPage(): void {
  beforeEach(() => {
    vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
    root = createRoot(document.body.appendChild(document.createElement("div")));
  });
  afterEach(async () => {
    await act(async () => root?.unmount());
    document.body.replaceChildren();
    vi.unstubAllGlobals();
  });
}

export const show = (screen: ReactNode) => act(async () => root?.render(screen));

export const pageText = () => document.body.textContent;

export const button = (label: string) =>
  [...document.querySelectorAll("button")].find(({ textContent }) => textContent === label);

export const press = (label: string) => act(async () => button(label)?.click());

/** The control that the label stands for. */
export const field = (label: string) =>
  [...document.querySelectorAll("label")].find(({ textContent }) => textContent?.startsWith(label))
    ?.control as HTMLInputElement;

export const type = (label: string, value: string) =>
  act(async () => {
    const input = field(label);
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(input, value);
    input.dispatchEvent(new Event("input", { bubbles: true }));
  });
