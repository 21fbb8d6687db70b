import { splitOutputWebApps } from "@corvane/client-sdk/workbench/outputFiles.ts";
import type { WorkbenchOutputFile } from "@corvane/client-sdk/workbench/outputs.ts";
import { useState } from "react";
import { DeletedFileChip, FileChip } from "../attachments/FileChip.tsx";
import { Button } from "../components/buttons/Button.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

interface OutputFilesProps {
  readonly files: readonly WorkbenchOutputFile[];
  /** How many more there are, of which nothing else is known. */
  readonly unlisted?: number;
  /** How many are shown at first, and how many more with each click. */
  readonly pageSize: number;
  readonly className: string;
}

/** What matters least is moved behind "more" first. */
const LAST = ["deleted", "moved"];

/** Changed files as chips: web pages first, and what was deleted or only moved last. A page stands for its assets. */
export function OutputFiles({ files: outputs, unlisted = 0, pageSize, className }: OutputFilesProps) {
  const t = useTranslate();
  const [limit, setLimit] = useState(pageSize);
  const { files, webApps } = splitOutputWebApps(outputs.filter(({ change }) => !LAST.includes(change)));
  const rest = LAST.flatMap((last) => outputs.filter(({ change }) => change === last));
  const chips = [
    ...webApps.map(({ entry, files: { length: count } }) => ({
      path: entry.path,
      detail: t("desktop.workbench.outputs.webApp", { count }),
      isDeleted: false,
    })),
    ...[...files, ...rest].map(({ path, change }) => ({
      path,
      detail: t(`desktop.workbench.outputs.change.${change}`),
      isDeleted: change === "deleted",
    })),
  ];
  if (chips.length === 0) return null;
  const hidden = Math.max(0, chips.length - limit);
  const more = t("desktop.workbench.transcript.toolResult.more", { count: hidden + unlisted });
  return (
    <ul aria-label={t("desktop.workbench.outputs.files")} className={className}>
      {chips
        .slice(0, limit)
        .map(({ path, detail, isDeleted }) =>
          isDeleted ? (
            <DeletedFileChip key={path} path={path} detail={detail} />
          ) : (
            <FileChip key={path} file={{ path }} detail={detail} />
          ),
        )}
      {hidden + unlisted > 0 && (
        <li className="self-center">
          {hidden > 0 ? (
            <Button tone="ghost" size="compact" onClick={() => setLimit(limit + pageSize)}>
              {more}
            </Button>
          ) : (
            <span className="text-sm text-muted">{more}</span>
          )}
        </li>
      )}
    </ul>
  );
}
