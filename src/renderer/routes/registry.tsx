/*
 * Merges what the domains supply into lookups that `TabPage` and `useHasPage` read through
 * `RegistryContext`. Each loader is wrapped once, when the registry is created; creating another
 * registry gives new component identities, so keep one for the life of the window.
 */
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { LoadingState } from "@corvane/product-ui/shell/statusPages.tsx";
import { lazyScreen } from "@corvane/product-ui/start/lazyScreen.tsx";
import { createContext, type FunctionComponent } from "react";
import type { PageDomain, SlotName } from "./pageDomain.ts";

export const PageLoading = () => <LoadingState message={useTranslate()("common.loading")} />;

/** The domains' pages and slots as components that load their code when first shown. */
export function createRegistry(domains: readonly PageDomain[]) {
  const pages = new Map<string, FunctionComponent>();
  const slots = new Map<string, FunctionComponent[]>();
  const settingsTabs = new Map<string, FunctionComponent>();
  for (const domain of domains) {
    // For settings tabs and pages, a later domain replaces an earlier one with the same id.
    for (const [id, load] of Object.entries(domain.settingsTabs ?? {}))
      settingsTabs.set(id, lazyScreen(load, null));
    for (const [id, load] of Object.entries(domain.pages ?? {}))
      pages.set(id, lazyScreen(load, <PageLoading />));
    for (const [name, load] of Object.entries(domain.slots ?? {})) {
      // Slots add up instead, in the order of the domains.
      slots.set(name, [...(slots.get(name) ?? []), lazyScreen(load, null)]);
    }
  }
  // The first domain with a frame wins.
  const loadFrame = domains.find((domain) => domain.settingsFrame)?.settingsFrame;
  return {
    pages,
    settingsTabs,
    slot: (name: SlotName): readonly FunctionComponent[] => slots.get(name) ?? [],
    providers: domains.flatMap(({ provider }) => provider ?? []),
    SettingsFrame: loadFrame && lazyScreen(loadFrame, <PageLoading />),
  };
}

export type Registry = ReturnType<typeof createRegistry>;

/**
 * Without a provider there are no pages, so matched routes show the fallback page.
 */
export const RegistryContext = createContext(createRegistry([]));
