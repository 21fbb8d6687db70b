/*
 * Gives the page the companion's schedule, its system notifications and a way to mark messages
 * about moments as read, put together from the workspace's bridge and the shell. It is rebuilt
 * when the workspace, the bridge or the translations change.
 */
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import type { TodayCompanionSource } from "@corvane/product-ui/todayHome/types.ts";
import { useMemo } from "react";
import { useBridge, useWorkspace, useWorkspaceBridge } from "../../data/pageContext.ts";
import { createDesktopTodayCompanionNotifications } from "../companionNotices.ts";
import { onTodayChange } from "../signals.ts";

/**
 * Size of the single page that readMomentMessages looks through; messages beyond it stay as they
 * are.
 */
const MESSAGES = 50;

export function useCompanionSource(): TodayCompanionSource {
  const t = useTranslate();
  const { shell } = useBridge();
  const { slug } = useWorkspace();
  const { productSettings } = useWorkspaceBridge();
  return useMemo(
    () => ({
      loadPolicy: productSettings.getTodayBriefSchedule,
      savePolicy: productSettings.updateTodayBriefSchedule,
      systemNotifications: createDesktopTodayCompanionNotifications(shell, {
        workspaceSlug: slug,
        categoryLabel: t("todayHome.proactiveMessages"),
        deliverMoment: productSettings.deliverTodayMomentNotification,
      }),
      // Marks one message after the other, so a failure ends the loop and leaves those that follow
      // unread.
      async readMomentMessages(postIds) {
        const { items } = await productSettings.listTodayCompanionMessages(1, MESSAGES);
        for (const { id, read, sourceRef } of items)
          if (!read && isOneOf(sourceRef?.["postId"], postIds))
            await productSettings.readTodayCompanionMessage(id);
      },
      onChanged: onTodayChange("settings"),
    }),
    [productSettings, shell, slug, t],
  );
}
