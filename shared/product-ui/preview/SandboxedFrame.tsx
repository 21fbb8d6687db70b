import type { Ref } from "react";
import { cn } from "../components/cn.ts";

interface SandboxedFrameProps {
  readonly title: string;
  readonly url: string;
  /** For a page that has a dark appearance. */
  readonly followsTheme?: boolean;
  readonly ref?: Ref<HTMLIFrameElement>;
}

/** A frame that can't reach the page around it. Only a web origin other than ours keeps its own storage. */
export function SandboxedFrame({ title, url, followsTheme, ref }: SandboxedFrameProps) {
  const hasOwnOrigin = /^https?:/i.test(url) && URL.parse(url)?.origin !== location.origin;
  return (
    <iframe
      ref={ref}
      title={title}
      referrerPolicy="no-referrer"
      className={cn("min-h-0 w-full grow", !followsTheme && "bg-on-accent scheme-light")}
      sandbox={`allow-scripts allow-forms${hasOwnOrigin ? " allow-same-origin" : ""}`}
      src={url}
    />
  );
}
