const FRAME = {
  referrerPolicy: "no-referrer",
  className: "min-h-0 w-full grow bg-on-accent scheme-light",
} as const;

/** A frame that can't reach the page around it. Only a web origin other than ours keeps its own storage. */
export function SandboxedFrame({ title, url }: { readonly title: string; readonly url: string }) {
  const hasOwnOrigin = /^https?:/i.test(url) && URL.parse(url)?.origin !== location.origin;
  return (
    <iframe
      {...FRAME}
      title={title}
      sandbox={`allow-scripts allow-forms${hasOwnOrigin ? " allow-same-origin" : ""}`}
      src={url}
    />
  );
}

/** Markup from a file, without scripts. */
export const StaticFrame = ({ title, html }: { readonly title: string; readonly html: string }) => (
  <iframe {...FRAME} title={title} sandbox="" srcDoc={html} />
);
