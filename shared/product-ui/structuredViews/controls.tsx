/*
 * Draws the parts of a view that can be operated: fields, buttons, tabs and dialogs. Fields and
 * buttons share the state in ViewContext: a field writes its text there under its name, and a
 * button may hand the whole state on to the host. Which tab or dialog is open is left to the Radix
 * primitives and never enters that state.
 */
import type { JsonRenderProps } from "@corvane/client-sdk/structuredViews/catalog.ts";
import { ownValue } from "@corvane/client-sdk/validation/values.ts";
import * as DialogPrimitive from "radix-ui/dialog";
import * as Tabs from "radix-ui/tabs";
import { Children, use, type PropsWithChildren } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { cn } from "../components/cn.ts";
import { Input, Textarea } from "../components/forms/Input.tsx";
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from "../components/overlays/Dialog.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { ViewContext, ViewHostContext } from "./viewContext.ts";

export function DemoTextField({ name, label, placeholder, type, multiline }: JsonRenderProps<"TextField">) {
  const { readOnly, state, setField } = use(ViewContext);
  const value = ownValue(state, name);
  // The field is always controlled: a missing value, or one that is neither text nor number, shows
  // as "" and not as undefined, which would make React treat the input as uncontrolled.
  const control = {
    value: typeof value === "string" || typeof value === "number" ? String(value) : "",
    placeholder: placeholder ?? undefined,
    disabled: readOnly,
    // What is typed is stored as text, even where the state held a number before: 5 becomes "5" or
    // "56".
    onValueChange: (text: string) => setField(name, text),
  };
  return (
    <label className="jr-demo-field grid gap-1.5">
      <span className="text-sm font-medium">{label}</span>
      {multiline ? <Textarea rows={3} {...control} /> : <Input type={type ?? "text"} {...control} />}
    </label>
  );
}

export function DemoActionButton({ label, variant, tone }: JsonRenderProps<"Button">) {
  const { readOnly, state } = use(ViewContext);
  const { actions, onData } = use(ViewHostContext);
  // Where the host has actions, they alone decide whether the label can be pressed and what
  // follows. Otherwise onData gets the state, and without either the button is disabled. The state
  // is cloned, so a receiver that changes its copy doesn't change the view.
  return (
    <div className="jr-demo-action" data-tone={tone}>
      <Button
        title={label}
        tone={variant === "secondary" ? "secondary" : "primary"}
        disabled={readOnly || (actions ? !actions.enabled(label) : !onData)}
        onClick={({ currentTarget }) =>
          actions ? actions.invoke(label, currentTarget) : onData?.(structuredClone(state))
        }
      >
        <span className="jr-demo-action-label">{label}</span>
      </Button>
    </div>
  );
}

export function DemoTabs({ labels, variant, children }: PropsWithChildren<JsonRenderProps<"Tabs">>) {
  const isLine = variant === "line";
  // Each panel has a tab.
  const count = Math.max(labels.length, Children.count(children));
  // Tabs and panels find each other by position, written as a string. With two labels and three
  // children there are three tabs, and the last reads "3". Panels that aren't selected stay
  // mounted and are hidden by a class, so whatever their components hold survives a change of tab.
  return (
    <Tabs.Root defaultValue="0" className="grid gap-3">
      <Tabs.List
        className={cn(
          "jr-demo-tabs flex max-w-full gap-1 overflow-x-auto",
          isLine ? "border-b border-line" : "w-fit rounded-lg bg-fill p-0.5",
        )}
      >
        {Array.from({ length: count }, (_, index) => (
          <Tabs.Trigger
            key={index}
            value={String(index)}
            className={cn(
              "h-7 shrink-0 px-2.5 text-sm font-medium text-muted -outline-offset-2 aria-selected:text-ink",
              isLine
                ? "border-b-2 border-transparent aria-selected:border-accent-ink"
                : "rounded-md aria-selected:bg-surface aria-selected:shadow-raised",
            )}
          >
            {labels[index] ?? index + 1}
          </Tabs.Trigger>
        ))}
      </Tabs.List>
      {Children.map(children, (child, index) => (
        <Tabs.Content forceMount value={String(index)} className="min-w-0 data-[state=inactive]:hidden">
          {child}
        </Tabs.Content>
      ))}
    </Tabs.Root>
  );
}

export function DemoDialog({
  label,
  title,
  description,
  size,
  children,
}: PropsWithChildren<JsonRenderProps<"Dialog">>) {
  const t = useTranslate();
  // Radix points aria-describedby at a description by default. Without one, the explicit undefined
  // takes that reference away; just leaving the property out would keep it.
  return (
    <Dialog>
      <DialogPrimitive.Trigger asChild>
        <Button className="w-fit">{label}</Button>
      </DialogPrimitive.Trigger>
      <DialogContent
        size={size ?? "default"}
        closeLabel={t("jsonDemo.close")}
        {...(!description && { "aria-describedby": undefined })}
      >
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          {description && <DialogDescription>{description}</DialogDescription>}
        </DialogHeader>
        <DialogBody className="jr-demo-dialog-body cvn-markdown grid gap-3">{children}</DialogBody>
      </DialogContent>
    </Dialog>
  );
}
