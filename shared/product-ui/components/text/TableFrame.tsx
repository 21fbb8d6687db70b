import { use, useLayoutEffect, useRef, type ComponentProps } from "react";
import { cn } from "../cn.ts";
import { DecidedTextContext } from "./decidedText.ts";

/** Gives each cell its column's heading, which the styles show beside it. */
function standRowByRow(frame: HTMLElement): void {
  const headings = Array.from(frame.querySelectorAll("thead th"), ({ textContent }) => textContent);
  for (const row of frame.querySelectorAll("tbody tr"))
    [...row.children].forEach((cell, index) => cell.setAttribute("data-heading", headings[index] ?? ""));
  frame.dataset["rowByRow"] = "";
}

/** A table that is too wide scrolls. Where somebody decides, nobody would see its last columns so. */
export function TableFrame({ className, ...rest }: Omit<ComponentProps<"div">, "ref">) {
  const isDecided = use(DecidedTextContext);
  const frame = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const { current } = frame;
    if (!isDecided || !current || typeof ResizeObserver === "undefined") return;
    const fit = () => {
      if (current.scrollWidth > current.clientWidth + 1) standRowByRow(current);
    };
    fit();
    const observer = new ResizeObserver(fit);
    observer.observe(current);
    return () => observer.disconnect();
  }, [isDecided]);
  return <div ref={frame} data-slot="table" {...rest} className={cn("overflow-x-auto", className)} />;
}
