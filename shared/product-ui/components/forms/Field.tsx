import {
  createContext,
  use,
  useEffect,
  useId,
  useRef,
  useState,
  type ComponentProps,
  type ReactNode,
} from "react";
import { cn } from "../cn.ts";
import { announce } from "../feedback/announce.ts";

interface FieldControl {
  readonly id: string;
  readonly "aria-describedby": string;
  readonly "aria-invalid": boolean;
}

export const FieldContext = createContext<FieldControl | undefined>(undefined);

/** Shows what is wrong with the text that a field's control holds. */
export const FieldProblemContext = createContext<((problem: string | undefined) => void) | undefined>(
  undefined,
);

/** What ties a control to the label and the texts of the field that it stands in. */
export const useFieldControl = () => use(FieldContext);

/** A control's hint or error. An error is said when it comes; a hint, which may follow each key, only with its control. */
export function FieldMessage({
  invalid = false,
  className,
  ...rest
}: ComponentProps<"p"> & { readonly invalid?: boolean }) {
  const message = useRef<HTMLParagraphElement>(null);
  const said = useRef("");
  useEffect(() => {
    const text = (invalid && message.current?.textContent) || "";
    if (text !== said.current) announce(crypto.randomUUID(), text);
    said.current = text;
  });
  return (
    <p
      ref={message}
      data-slot="field-message"
      className={cn("text-sm", invalid ? "text-danger-ink" : "text-muted", className)}
      {...rest}
    />
  );
}

interface FieldProps {
  readonly label: string;
  /** By which a page finds the field again. */
  readonly name?: string;
  /** Beside the label, like a link for those who forgot what belongs here. */
  readonly aside?: ReactNode;
  readonly description?: ReactNode;
  /** Takes the description's place. */
  readonly error?: string | undefined;
  readonly className?: string;
  readonly children: ReactNode;
}

/**
 * A control with its label, and a line below for its description or error. The line is there also when
 * empty: it is the room between two fields, and nothing moves when an error comes.
 */
export function Field({ label, name, aside, description, className, children, ...rest }: FieldProps) {
  const id = useId();
  const [problem, setProblem] = useState<string>();
  const error = problem ?? rest.error;
  const control = { id, "aria-describedby": `${id}-text`, "aria-invalid": error !== undefined };
  return (
    <div
      data-slot="field"
      data-name={name}
      data-invalid={error !== undefined || undefined}
      className={cn("grid grid-cols-[1fr_auto] gap-x-4", className)}
    >
      <label htmlFor={id} className="mb-1.5 font-medium">
        {label}
      </label>
      <div className="col-span-2 row-start-2 min-w-0">
        <FieldContext value={control}>
          <FieldProblemContext value={setProblem}>{children}</FieldProblemContext>
        </FieldContext>
      </div>
      {/* After the control for the keyboard: from the field above, Tab leads to this field's own. */}
      {aside !== undefined && <div className="col-start-2 row-start-1">{aside}</div>}
      <FieldMessage
        id={`${id}-text`}
        invalid={error !== undefined}
        className={cn("col-span-2 my-0.5 min-h-5", Boolean(description) && "mb-3")}
      >
        {error ?? description}
      </FieldMessage>
    </div>
  );
}
