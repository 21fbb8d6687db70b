import type { ActionEntry } from "@corvane/client-sdk/toolCalls/actionCard.ts";
import { DescriptionItem, DescriptionList } from "../components/layout/DescriptionList.tsx";
import { DiffView } from "../transcript/activity/DiffView.tsx";

function Entry({ entry }: { readonly entry: ActionEntry }) {
  switch (entry.kind) {
    case "changes":
      return <DiffView lines={entry.lines} />;
    case "field":
      return (
        <DescriptionList className="gap-x-4">
          <DescriptionItem label={entry.label}>
            <span className="wrap-anywhere whitespace-pre-wrap">{entry.value}</span>
          </DescriptionItem>
        </DescriptionList>
      );
    case "table":
      return (
        <table className="w-full">
          <tbody>
            {entry.rows.map((row, index) => (
              <tr key={index} className="border-t border-line">
                {row.map((cell, column) => (
                  <td key={column} className="py-1 pr-3 last:pr-0 last:text-right">
                    {cell}
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      );
    case "command":
      return (
        <pre className="rounded-md bg-fill px-3 py-2 font-mono text-sm wrap-anywhere whitespace-pre-wrap">
          {entry.text}
        </pre>
      );
    case "file":
    case "address":
    case "text":
      return (
        <p className="rounded-md bg-fill px-3 py-2 wrap-anywhere whitespace-pre-wrap">
          {entry.kind === "file" ? entry.path : entry.kind === "address" ? entry.url : entry.text}
        </p>
      );
  }
}

export const ActionEntries = ({ entries }: { readonly entries: readonly ActionEntry[] }) =>
  entries.map((entry, index) => <Entry key={index} entry={entry} />);
