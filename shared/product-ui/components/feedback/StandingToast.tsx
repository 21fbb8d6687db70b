import { useEffect, useRef, type ReactElement } from "react";
import { productToast } from "./ProductToaster.tsx";

let showings = 0;

/** A toast for as long as it is mounted. Each showing has its own id, so that a late removal can't close the next. */
export function StandingToast({
  name,
  children,
}: {
  readonly name: string;
  readonly children: ReactElement;
}) {
  const id = useRef("");
  useEffect(() => {
    const own = (id.current = `${name}:${(showings += 1)}`);
    return () => void productToast.dismiss(own);
  }, [name]);
  useEffect(() => {
    productToast.custom(() => children, {
      id: id.current,
      position: "top-right",
      duration: Infinity,
      dismissible: false,
      className: "rounded-lg",
    });
  }, [children]);
  return null;
}
