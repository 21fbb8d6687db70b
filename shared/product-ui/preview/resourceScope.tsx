/*
 * Hands a conversation's directory and file actions down the tree and builds the file hooks on
 * them. `ResourceScope` fills the context, and opening, failure reports and previews all read it
 * through `useResources`. A loaded preview is stored with the request and the file key it belongs
 * to; comparing these tells whether to read, and what may be shown meanwhile.
 */
import { createContext, use, useEffect, useMemo, useState, type ReactNode } from "react";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import type { FileTarget, ResourcePreview, ResourceProps } from "./types.ts";

/**
 * Outside a scope there is no directory: no opener is offered, and a preview is null without a
 * read.
 */
const ResourceContext = createContext<ResourceProps>({ actions: {}, directory: undefined });

/** Lets the file links, chips and menus below it reach a conversation's files. */
export function ResourceScope({
  actions,
  directory,
  onPreview,
  children,
}: ResourceProps & { readonly children: ReactNode }) {
  // Taken apart so that a new `directory` object with equal fields keeps the memoized scope.
  // Otherwise each such object would make the previews below read again.
  const { path, authorizationId = "", binding = "conversation" } = directory ?? {};
  const scope = useMemo(
    () => ({
      actions,
      directory: path === undefined ? undefined : { path, authorizationId, binding },
      onPreview,
    }),
    [actions, path, authorizationId, binding, onPreview],
  );
  return <ResourceContext value={scope}>{children}</ResourceContext>;
}

export const useResources = (): ResourceProps => use(ResourceContext);

/** Shows the failure of a file operation as a toast. */
export function useResourceReport(): (operation: Promise<unknown>) => void {
  const t = useTranslate();
  const { actions } = useResources();
  // Takes the rejection itself, so callers needn't await or catch.
  return (operation) =>
    void operation.catch((error: unknown) =>
      productToast.error(actions.errorMessage?.(error) ?? t("common.error.unknown")),
    );
}

/** What a click on a file does: preview it, else open it with its application. */
export function useFileOpener(): ((file: FileTarget) => void) | undefined {
  const { actions, directory, onPreview } = useResources();
  const report = useResourceReport();
  const { openResource, previewResource } = actions;
  if (!directory) return undefined;
  if (onPreview && previewResource) return onPreview;
  return openResource && (({ path, attachment }) => report(openResource(directory, path, attachment)));
}

export type PreviewOutcome = { readonly preview: ResourcePreview } | { readonly error: unknown };

/**
 * Undefined while the file first loads. A new `revision` keeps the old content until the new one is there. A look at
 * another tab reads nothing again.
 */
export function useResourcePreview(
  file: FileTarget | undefined,
  revision?: unknown,
): PreviewOutcome | undefined {
  const { actions, directory } = useResources();
  const { previewResource } = actions;
  const { path, attachment: { id, name } = {} } = file ?? {};
  // Names the file without its revision. When the revision goes from 1 to 2, the request changes
  // but the key doesn't, so the old outcome is still returned until the new one replaces it.
  const key = JSON.stringify([directory?.path, path, id]);
  // `revision` isn't passed to the read; it is here to give a new request object, whose identity
  // starts the effect.
  const request = useMemo(
    () =>
      directory && previewResource && path !== undefined
        ? {
            revision,
            read: (signal: AbortSignal) =>
              previewResource(directory, path, id && name ? { id, name } : undefined, signal),
          }
        : undefined,
    [directory, previewResource, path, id, name, revision],
  );
  const [loaded, setLoaded] = useState<{
    readonly key: string;
    readonly request: typeof request;
    readonly outcome: PreviewOutcome;
  }>();
  // State can outlive a teardown of the effects, as in a hidden tab. When they run again, a
  // request that has its outcome isn't read twice, even if that outcome is an error.
  const isSettled = loaded?.request === request;
  useEffect(() => {
    if (!request || isSettled) return;
    const controller = new AbortController();
    // A result that arrives after the abort is dropped, so a slow old read can't replace a newer
    // one.
    const settle = (outcome: PreviewOutcome) =>
      controller.signal.aborted || setLoaded({ key, request, outcome });
    request.read(controller.signal).then(
      (preview) => settle({ preview }),
      (error: unknown) => settle({ error }),
    );
    // Runs when the request changes or the view goes, and also once an outcome is stored, when the
    // read is already over.
    return () => controller.abort();
  }, [key, request, isSettled]);
  // Null rather than undefined, which would look like a load that never ends.
  if (!directory || !previewResource) return { preview: null };
  return loaded?.key === key ? loaded.outcome : undefined;
}
