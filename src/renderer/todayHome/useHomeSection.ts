/*
 * Reads from the route what the home page should open: a moment, an external to-do or a section. A
 * section in the route wins over the remembered one, which is kept in state and in localStorage
 * under a key of tenant, workspace and member. Choosing a section updates that memory, and the
 * route too if it names one.
 */
import { parseRoute, withRouteParameters } from "@corvane/client-sdk/navigation/routes.ts";
import {
  parseTodayHomeSection,
  todayHomeSectionStorageKey,
  type TodayHomeSection,
} from "@corvane/client-sdk/todayHome/sections.ts";
import { isUuid, isUuidV7 } from "@corvane/client-sdk/validation/values.ts";
import type { RequestedMoment } from "@corvane/product-ui/todayHome/moments/port.ts";
import { useCallback, useMemo, useState } from "react";
import { useAccount, useWorkspace } from "../data/pageContext.ts";
import { useNavigation, useRoute } from "../shell/context.ts";

/**
 * Access to storage can throw, for example when it is blocked. The member then simply has no
 * remembered section.
 */
function rememberedSection(key: string): TodayHomeSection | undefined {
  try {
    return parseTodayHomeSection(localStorage.getItem(key));
  } catch {
    return undefined;
  }
}

/** A notification's moment. The nonce tells one click from the next. */
export function useRequestedMoment(): RequestedMoment | undefined {
  const { searchParams } = parseRoute(useRoute().route);
  const postId = searchParams.get("moment");
  const nonce = searchParams.get("momentOpen");
  // Both values must be valid, else there is no request. The memo keeps one object across renders,
  // and a new nonce gives a new object even for the same post.
  return useMemo(() => (isUuidV7(postId) && isUuid(nonce) ? { postId, nonce } : undefined), [postId, nonce]);
}

/** The to-do of another system that a link leads to. */
export const useRequestedTodo = (): string | undefined =>
  parseRoute(useRoute().route).searchParams.get("todoId") || undefined;

/** The section that the route asks for, else the one that the member last looked at. */
export function useHomeSection() {
  const { actorId } = useAccount();
  const { id, tenantId } = useWorkspace();
  const { route } = useRoute();
  const { navigate } = useNavigation();
  const key = todayHomeSectionStorageKey(tenantId, id, actorId);
  // The initializer runs at mount, so later renders don't read storage again.
  const [remembered, setRemembered] = useState(() => rememberedSection(key));
  const { searchParams } = parseRoute(route);

  const rememberHomeSection = useCallback(
    (section: TodayHomeSection) => {
      // State is set before storage is tried, so the choice holds for this page even if it can't
      // be stored.
      setRemembered(section);
      try {
        localStorage.setItem(key, section);
      } catch {
        // The section is not remembered.
      }
      // A section in the route would outrank the new choice, so it is rewritten:
      // "/home?section=today" becomes "/home?section=memory". A plain "/home" stays as it is.
      if (parseRoute(route).searchParams.has("section"))
        void navigate(withRouteParameters(route, { section }));
    },
    [key, route, navigate],
  );
  return {
    requestedSection: parseTodayHomeSection(searchParams.get("section")) ?? remembered,
    rememberHomeSection,
  };
}
