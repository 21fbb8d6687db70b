import * as AvatarPrimitive from "radix-ui/avatar";

const sizes = {
  small: "size-6 text-xs",
  default: "size-8 text-sm",
  large: "size-12 text-lg",
  huge: "size-20 text-2xl",
};

interface AvatarProps {
  readonly name: string;
  readonly src?: string | undefined;
  readonly size?: keyof typeof sizes;
  /** People are round, workspaces and teams are not. */
  readonly shape?: "round" | "square";
  readonly className?: string;
}

const segments = new Intl.Segmenter();

/** A picture, or the name's first character. The name itself stands beside it, so it is only drawn. */
export function Avatar({ name, src, size = "default", shape = "round", className = "" }: AvatarProps) {
  const [initial] = segments.segment(name.trim());
  return (
    <AvatarPrimitive.Root
      aria-hidden="true"
      data-slot="avatar"
      className={`inline-grid shrink-0 place-items-center overflow-clip bg-accent-soft font-semibold text-accent-ink select-none ${shape === "round" ? "rounded-full" : "rounded-md"} ${sizes[size]} ${className}`}
    >
      {src !== undefined && (
        <AvatarPrimitive.Image src={src} alt="" draggable={false} className="size-full object-cover" />
      )}
      <AvatarPrimitive.Fallback {...(src === undefined ? {} : { delayMs: 300 })}>
        {initial?.segment.toLocaleUpperCase()}
      </AvatarPrimitive.Fallback>
    </AvatarPrimitive.Root>
  );
}
