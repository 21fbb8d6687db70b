/*
 * Shows a snapshot, a tree of elements with its state, as a view whose fields can be filled in.
 * The text is read into a spec and a heading, renderElement builds the content from the root down,
 * and ViewContext gives the controls inside it the state and a way to change it. Edits are kept
 * apart from the spec, so its own state remains to fall back on.
 */
import {
  JSON_RENDER_SNAPSHOT_LANGUAGE,
  readJsonRenderBlockHeading,
} from "@corvane/client-sdk/structuredViews/blocks.ts";
import {
  readSnapshotSpec,
  resolveElementProps,
  type JsonRenderSpec,
  type JsonRenderState,
} from "@corvane/client-sdk/structuredViews/catalog.ts";
import { isString, ownValue } from "@corvane/client-sdk/validation/values.ts";
import { useMemo, useState } from "react";
import { useTranslate } from "../i18n/useTranslate.ts";
import { renderElement } from "./renderElement.ts";
import { Undrawn } from "./Undrawn.tsx";
import { ViewContext } from "./viewContext.ts";
import { Unavailable, ViewFrame } from "./ViewFrame.tsx";

/** The properties of the elements that have a place in the view, and what its fields hold. */
function drawnOf(spec: JsonRenderSpec, key: string): unknown[] {
  const { state = {}, elements } = spec;
  const element = elements[key];
  const props = element && resolveElementProps(element, state);
  const field = props && "name" in props && isString(props.name) ? ownValue(state, props.name) : undefined;
  // Goes down the tree from this key. A key without an element adds undefined and ends its branch
  // there.
  return [props, field, ...(element?.children ?? []).map((child) => drawnOf(spec, child))];
}

export function SnapshotView({ code, readOnly }: { readonly code: string; readonly readOnly: boolean }) {
  const t = useTranslate();
  const spec = useMemo(() => readSnapshotSpec(code), [code]);
  const heading = useMemo(() => readJsonRenderBlockHeading(code, JSON_RENDER_SNAPSHOT_LANGUAGE), [code]);
  // Built from the spec's own state and not from the edits, so typing doesn't start the search in
  // Undrawn again.
  const drawn = useMemo(() => [heading?.title, spec && drawnOf(spec, spec.root)], [heading, spec]);
  const [edits, setEdits] = useState<JsonRenderState>({});
  // Edits come last and win over the snapshot's value of the same name.
  const state = { ...spec?.state, ...edits };
  // An edit that makes a bound property invalid must not take the form away.
  const content =
    spec && (renderElement(spec, spec.root, state) ?? renderElement(spec, spec.root, spec.state ?? {}));
  if (!content)
    return <Unavailable code={code}>{heading?.fallbackText || t("jsonRender.unavailable")}</Unavailable>;
  return (
    <ViewContext
      value={{
        readOnly,
        state,
        // Starts from the latest edits and not from those of this render, so two changes in a row
        // both stay.
        setField: (name, value) => setEdits((known) => ({ ...known, [name]: value })),
      }}
    >
      <ViewFrame title={heading?.title}>
        {content}
        <Undrawn code={code} drawn={drawn} />
      </ViewFrame>
    </ViewContext>
  );
}
