/*
 * Clicks a set of links inside the overview page and checks which of them reach its onNavigate.
 */
import { fireEvent } from "@testing-library/react";
import { createPortal } from "react-dom";
import { expect, test, vi } from "vitest";
import { RegistryContext } from "../routes/registry.tsx";
import { screen, show } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { DesktopIntelligencePage } from "./DesktopIntelligencePage.tsx";

/**
 * All but the first must be left alone, each for another reason: a route outside the overview,
 * another site, a new window, and a portal that is a child in React but not in the DOM.
 */
const Links = () => (
  <>
    <a href="/design-slug/squads/1?x=1">inside</a>
    <a href="/projects">outside</a>
    <a href="https://example.com/agents">site</a>
    <a href="/agents/1" target="_blank" rel="noreferrer">
      window
    </a>
    {createPortal(<a href="/agents/1">drawer</a>, document.body)}
  </>
);

test("keeps only plain clicks on its own links to the overview", async () => {
  const onNavigate = vi.fn<(href: string) => void>();
  const registry = { pages: new Map([["agents", Links]]) } as never;
  const page = <DesktopIntelligencePage route="/unknown" onNavigate={onNavigate} />;
  await show(fakeShell().at("/work", <RegistryContext value={registry}>{page}</RegistryContext>));
  const stay = new AbortController();
  // Keeps the test environment from following the links. It listens in the bubbling phase, after
  // the page's capture handler, which would otherwise find each click already prevented and ignore
  // it.
  document.addEventListener("click", (event) => event.preventDefault(), { signal: stay.signal });
  for (const link of screen.getAllByRole("link")) fireEvent.click(link);
  fireEvent.click(screen.getByText("inside"), { ctrlKey: true });
  stay.abort();
  // The link's address arrives as written, with slug and query, and the click with Ctrl adds no
  // second call.
  expect(onNavigate.mock.calls).toEqual([["/design-slug/squads/1?x=1"]]);
});
