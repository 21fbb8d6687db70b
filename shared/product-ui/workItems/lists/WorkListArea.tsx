import { use, useRef, type ComponentProps, type MouseEvent, type ReactNode } from "react";
import { cn } from "../../components/cn.ts";
import { ActiveWorkItemContext, workItemDetailPath } from "./context.ts";
import { useListKeys, type ListKeys } from "./useListKeys.ts";

export interface WorkLinkActions {
  readonly onNavigate: (href: string) => void;
  readonly onOpenNewTab: (href: string) => void;
}

interface WorkListAreaProps extends WorkLinkActions, ListKeys {
  /** Takes plain clicks on an item's link in place of the navigation, and its Enter key. */
  readonly onQuickDetail?: ((id: string, isByKey: boolean) => void) | undefined;
  readonly className?: string;
  readonly children: ReactNode;
}

/** Surrounds rows or cards, and handles their links and keys. */
export function WorkListArea(props: WorkListAreaProps) {
  const { onQuickDetail, onNavigate, onOpenNewTab, activeId, className, children } = props;
  const area = useRef<HTMLDivElement>(null);
  useListKeys(area, props);

  function follow(event: MouseEvent): void {
    const link = (event.target as Element).closest<HTMLAnchorElement>("a[href][data-work-item]");
    if (!link || event.defaultPrevented || event.button > 1) return;
    // The window never loads another document, so no click is left to the browser.
    event.preventDefault();
    const href = link.getAttribute("href") ?? "";
    if (event.button === 1 || event.metaKey || event.ctrlKey) onOpenNewTab(href);
    else if (!onQuickDetail || event.shiftKey || event.altKey) onNavigate(href);
    else onQuickDetail(link.dataset["workItem"] ?? "", event.detail === 0);
  }

  return (
    <div
      ref={area}
      role="presentation"
      className={cn("@container flex min-h-0 min-w-0 grow flex-col", className)}
      onClick={follow}
      onAuxClick={follow}
    >
      <ActiveWorkItemContext value={activeId}>{children}</ActiveWorkItemContext>
    </div>
  );
}

/** A row or card. Its link covers it, so controls inside need `relative`. */
export function WorkItemFrame({
  itemId,
  className,
  ...rest
}: ComponentProps<"div"> & { readonly itemId: string }) {
  return (
    <div
      data-work-row={itemId}
      aria-current={use(ActiveWorkItemContext) === itemId || undefined}
      className={cn(
        "group/row relative outline-accent-ink has-[a:focus-visible]:outline-2 has-[a:focus-visible]:-outline-offset-2 aria-[current]:bg-accent-soft",
        className,
      )}
      {...rest}
    />
  );
}

export const WorkItemLink = ({
  item,
  className,
}: {
  readonly item: { readonly id: string; readonly title: string };
  readonly className?: string;
}) => (
  <a
    href={workItemDetailPath(item.id)}
    data-work-item={item.id}
    draggable={false}
    className={cn("min-w-0 scroll-my-14 outline-none after:absolute after:inset-0", className)}
  >
    {item.title}
  </a>
);
