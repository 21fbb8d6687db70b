/** Renders pages for tests. Query them with Testing Library's `screen`, or with the shortcuts below. */
import type { Locale } from "@corvane/localization";
import { ProductToaster, productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { ProductDocumentTab } from "@corvane/product-ui/shell/tabs/ProductDocumentTab.tsx";
import {
  act,
  cleanup,
  configure,
  fireEvent,
  render,
  screen,
  waitFor,
  type RenderResult,
} from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import type { ReactNode } from "react";
import { afterAll, afterEach, beforeEach, vi } from "vitest";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import type { SignedInState } from "../../shared/identity/authState.ts";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { WAIT_LIMIT_MS } from "../../../scripts/testLimits.ts";
import { PageProviders } from "../data/PageProviders.tsx";
import { fakeBridge } from "./fakeBridge.ts";

export { screen, waitFor, within } from "@testing-library/react";

interface PageOptions {
  readonly bridge?: DesktopBridgeApi;
  /** By default the owner of one workspace. */
  readonly account?: SignedInState;
  readonly locale?: Locale;
  /** Adds a toaster, for a page that has none of its own. */
  readonly toasts?: boolean;
  /** The window itself, or what stands beside its tabs: nothing hides it. */
  readonly isOutsideTabs?: boolean;
}

// The default of one second does not hold on a loaded machine.
configure({ asyncUtilTimeout: WAIT_LIMIT_MS });

/** How long a closed toast waits before it removes itself, whether or not its page is still there. */
const TOAST_EXIT_MS = 200;

const replaceNoRoute = async () => false;

let view: RenderResult | undefined;
/** The page as last shown, in a tab that is on screen or not. */
let draw: ((isOnScreen: boolean) => ReactNode) | undefined;
let hasToast = false;

beforeEach(() => void vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true));
afterEach(async () => {
  // A lazy screen that is still loading would otherwise render, and fail, only in some runs.
  if (view) await act(() => vi.dynamicImportSettled());
  hasToast = document.querySelector("[data-sonner-toast]") !== null;
  cleanup();
  productToast.dismiss();
  view = undefined;
  draw = undefined;
  vi.unstubAllGlobals();
});

afterAll(async () => {
  if (hasToast) await new Promise((resolve) => void setTimeout(resolve, TOAST_EXIT_MS * 2));
});

/** Shows another tab and comes back, which ends the page's effects and begins them again. */
export async function lookAway(): Promise<void> {
  for (const isOnScreen of [false, true]) await act(async () => view?.rerender(draw?.(isOnScreen)));
}

const input = userEvent.setup({ delay: null });

/** Looks at another tab before each click, after which every page has to be as it was, and work. */
export const user: typeof input = {
  ...input,
  async click(element) {
    await lookAway();
    await input.click(element);
  },
};

/** Clicks a button that decides on something, as soon as that has been in view for long enough. */
export async function decide(name: string): Promise<void> {
  const ready = await waitFor(() => {
    const found = screen.getByRole("button", { name });
    if (found.getAttribute("aria-disabled") === "true") throw new Error(`"${name}" can't be chosen yet.`);
    return found;
  });
  await user.click(ready);
}

/** Renders in English, in a tab inside the page providers. A second call in a test re-renders the same page. */
export function show(
  page: ReactNode,
  {
    bridge = fakeBridge().bridge,
    account = testSignedInState(["design"]),
    locale = "en-US",
    toasts = false,
    isOutsideTabs = false,
  }: PageOptions = {},
): Promise<void> {
  // Realtime subscriptions reach the bridge through the global.
  if (!globalThis.corvaneDesktop) vi.stubGlobal("corvaneDesktop", bridge);
  draw = (isOnScreen) => (
    <PageProviders bridge={bridge} account={account} locale={locale}>
      {isOutsideTabs ? (
        page
      ) : (
        <ProductDocumentTab id="page" active={isOnScreen} retained={false} onReplaceRoute={replaceNoRoute}>
          {page}
        </ProductDocumentTab>
      )}
      {toasts && <ProductToaster />}
    </PageProviders>
  );
  const tree = draw(true);
  return act(async () => {
    if (view) view.rerender(tree);
    else view = render(tree);
  });
}

export const pageText = () => document.body.textContent;

export const button = (label: string) =>
  [...document.querySelectorAll("button")].find(({ textContent }) => textContent === label);

export const press = (label: string) => act(async () => button(label)?.click());

/** The control that the label stands for. */
export const field = (label: string) =>
  [...document.querySelectorAll("label")].find(({ textContent }) => textContent?.startsWith(label))
    ?.control as HTMLInputElement;

export const type = (label: string, value: string) =>
  act(async () => void fireEvent.input(field(label), { target: { value } }));
