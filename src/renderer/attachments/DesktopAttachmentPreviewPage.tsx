/*
 * Shows one attachment in a tab, taking the file's id, name and context from the route and its
 * query. The attachment port supplies the preview, the listing, the versions and the editor, while
 * the bridge supplies the allowed actions, the extracted text and saving. A work item id in the
 * query switches on the listing, the version poll and the check of allowed actions, and their
 * results decide which offers reach the shared page component. After an edit, the queries are
 * invalidated through the "attachments" key that they all begin with.
 */
import { sanitizeAttachmentName } from "@corvane/client-sdk/files/attachmentNames.ts";
import {
  attachmentEvidenceTargetFromQuery,
  takeAttachmentEvidenceTarget,
} from "@corvane/client-sdk/files/evidence.ts";
import {
  isAttachmentPreviewRoute,
  sanitizeAttachmentReturnPath,
} from "@corvane/client-sdk/navigation/returnRoutes.ts";
import { withRouteParameters, workspaceHref } from "@corvane/client-sdk/navigation/routes.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import type { AttachmentVersion } from "@corvane/client-sdk/workItems/attachments.ts";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { DecidedTextContext } from "@corvane/product-ui/components/text/decidedText.ts";
import { useInvalidate } from "@corvane/product-ui/data/invalidation.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { ProductAttachmentPreviewPage } from "@corvane/product-ui/workAttachments/ProductAttachmentPreviewPage.tsx";
import { isOfficeFileName } from "@corvane/product-ui/workAttachments/VersionComparison.tsx";
import { useState } from "react";
import { useAccount, useBridge, useWorkspace } from "../data/pageContext.ts";
import { wikiDestinations } from "../personalWiki/wikiDestinations.ts";
import { useNavigation, useRoute, useTabTitle } from "../shell/context.ts";
import { attachmentDownloadFailureMessage } from "./downloads.ts";
import { useWorkAttachmentPort } from "./workAttachmentPort.ts";

/** Its tab may stay open for days while colleagues and agents go on with the file. */
const NEWER_VERSION_POLL_MS = 15_000;

/**
 * Values from the query pass through a UUID check or a sanitizer before they are used as ids, file
 * name or return path.
 */
function AttachmentPage() {
  const t = useTranslate();
  const { workItems, personalWiki } = useBridge();
  const { id: workspaceId, tenantId, slug } = useWorkspace();
  const { actorId } = useAccount();
  const { route, segments, query, tabId } = useRoute();
  const { returnFromAttachment, openNewTab, navigate } = useNavigation();
  const invalidate = useInvalidate();
  const port = useWorkAttachmentPort();
  const identifier = (value: string | null | undefined) => (isUuid(value) ? value : undefined);
  // A segment that is no UUID, as in `/attachments/x/preview`, leaves no usable id, and the
  // preview loader then fails before it calls the bridge.
  const id = identifier(isAttachmentPreviewRoute(route) ? segments[1] : undefined) ?? "";
  const [workItemId, commentId] = [identifier(query.get("workItemId")), identifier(query.get("commentId"))];
  const fileName = sanitizeAttachmentName(query.get("name"));
  // The port uses only the first comment id of a file, so the one from the query is wrapped in a
  // list of at most one.
  const file = { id, fileName, commentIds: commentId === undefined ? [] : [commentId] };
  useTabTitle(fileName);

  // Runs in a state initialiser so that later renders keep the first result and don't take from
  // the session storage again. The target from the query serves when the storage yields none;
  // without a citation in the query the storage isn't asked.
  const [evidenceTarget] = useState(() => {
    const cited = attachmentEvidenceTargetFromQuery(query);
    return cited && (takeAttachmentEvidenceTarget(sessionStorage, slug, id, cited.chunkId) ?? cited);
  });
  // Without the listing the page only offers less.
  const listed = useQuery({
    key: ["attachments", "files", workItemId],
    enabled: workItemId !== undefined,
    load: () => port.refresh(workItemId ?? ""),
  }).data?.find((each) => each.id === id);
  // Undefined until the item has loaded, and without a work item, which is why later checks
  // compare with true.
  const isAsked = useQuery({
    key: ["attachments", "isAsked", workItemId],
    enabled: workItemId !== undefined,
    load: async () => {
      const { allowedActions } = await workItems.get(workspaceId, workItemId ?? "");
      return allowedActions.includes("DECIDE") || allowedActions.includes("ANSWER");
    },
  }).data;
  // Matches .pdf, .htm and .html in any case, plus office names: "letter.PDF" counts, "notes.md"
  // doesn't. Only these files get the separate text view, since their look and their text can
  // differ.
  const isLaidOut = /\.(?:pdf|html?)$/i.test(fileName) || isOfficeFileName(fileName);
  const decidedText = useQuery({
    key: ["attachments", "text", id],
    enabled: isAsked === true && isLaidOut,
    load: async () => ({ text: await workItems.loadAttachmentText(workspaceId, id) }),
  });
  // The right to manage comes from the listing, so editing isn't offered while that is loading or
  // when it lacks this file.
  const mayEdit = workItemId !== undefined && listed?.canManage === true;
  const { data: versions } = useQuery({
    key: ["attachments", "versions", id],
    enabled: workItemId !== undefined,
    load: () => port.compareVersions(workItemId ?? "", file),
    pollMs: NEWER_VERSION_POLL_MS,
  });
  // The last version counts as the newest, but only if the list includes the open file. With
  // versions A and B and A open, this is B; with an empty list it is undefined. If the open file
  // is itself the last, the check at onOpenNewest withholds the offer.
  const newest = versions?.items.some(({ fileId }) => fileId === id) ? versions.items.at(-1) : undefined;
  async function openNewest({ fileId, fileName: name }: AttachmentVersion): Promise<void> {
    // A failed refresh counts as an empty listing, so the newest version still opens under the
    // name in its version record.
    const files = await port.refresh(workItemId ?? "").catch(() => []);
    const opened = files.find((each) => each.id === fileId) ?? { id: fileId, fileName: name };
    // Carries over where this page was opened from, so that Back on the newer version leads to the
    // same place. Keys missing from the query are left out.
    const origin = ["returnTo", "returnTabId"].flatMap((key) => {
      const value = query.get(key);
      return value === null ? [] : [[key, value]];
    });
    const href = port.previewHref(opened, workItemId);
    await navigate(withRouteParameters(href, Object.fromEntries(origin)));
  }
  // The query can hold any text, so a return path that doesn't pass the check gives way to the
  // workspace's issues.
  const backHref = sanitizeAttachmentReturnPath(query.get("returnTo"), slug, workspaceHref(slug, "/issues"));

  // A cancelled dialog resolves to false and shows no message at all.
  const save = () =>
    workItems.saveAttachment(workspaceId, id, fileName, commentId).then(
      (saved) => saved && productToast.success(t("attachment.downloadSucceeded")),
      (failure: unknown) => productToast.error(attachmentDownloadFailureMessage(failure, t)),
    );

  return (
    <DecidedTextContext value={isAsked === true}>
      <ProductAttachmentPreviewPage
        filename={fileName}
        loadPreview={(signal) => port.loadPreview(file, signal)}
        inlineUrl={port.inlineHref(file)}
        webPreviewUrl={port.webPreviewHref(file)}
        onDownload={save}
        onOpenHtml={() => workItems.openHtmlAttachment(workspaceId, id, fileName)}
        onBack={() => void returnFromAttachment(tabId, backHref)}
        comparison={
          listed && workItemId
            ? { scope: JSON.stringify([tenantId, workspaceId, actorId]), workItemId, file: listed, port }
            : undefined
        }
        onEdit={
          mayEdit && isOfficeFileName(fileName) && versions?.hasOfficeEditor
            ? () => port.openEditor(workItemId, file)
            : undefined
        }
        onEdited={() => void invalidate(["attachments"])}
        onOpenNewest={newest && newest.fileId !== id ? () => openNewest(newest) : undefined}
        evidenceTarget={evidenceTarget}
        decidedText={isAsked && isLaidOut ? decidedText : undefined}
        wikiSave={
          query.get("commentDraft") === "1"
            ? undefined
            : {
                ...wikiDestinations(personalWiki, workspaceId, openNewTab),
                save: (destination) => personalWiki.favorite(workspaceId, id, fileName, destination),
              }
        }
      />
    </DecidedTextContext>
  );
}

/**
 * Another route mounts a new page, so the evidence target kept in state can't be carried over to a
 * different file.
 */
export const DesktopAttachmentPreviewPage = () => <AttachmentPage key={useRoute().route} />;
