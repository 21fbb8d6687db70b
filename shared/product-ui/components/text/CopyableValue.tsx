import { CopyButton } from "../buttons/CopyButton.tsx";

export const CopyableValue = ({ value }: { readonly value: string }) => (
  <span className="flex w-full min-w-0 items-center gap-2">
    <code className="min-w-0 grow rounded-md bg-fill px-2.5 py-1.5 text-sm break-all">{value}</code>
    <CopyButton text={value} />
  </span>
);
