import { useImperativeHandle, type Ref } from "react";

/** Stands for a control that is there already, and must not move in the tree when its hint or menu appears. */
export function Anchor({ trigger, ref }: { readonly trigger: Element; readonly ref?: Ref<Element> }) {
  useImperativeHandle(ref, () => trigger, [trigger]);
  return undefined;
}
