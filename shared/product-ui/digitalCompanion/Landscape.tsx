import { cn } from "../components/cn.ts";

interface Scene {
  /** From the back to the front. They rise on the right, where the companion stands; texts are on the left. */
  readonly layers: readonly string[];
  /** The centre of the sun, and at night of the moon: between the texts and the companion. */
  readonly light: readonly [x: number, y: number];
}

const SCENES: readonly Scene[] = [
  // Hills.
  {
    layers: [
      "M120 168 C190 140 236 96 292 84 S374 100 420 76 V168 Z",
      "M40 168 C130 152 206 120 270 122 S366 128 420 104 V168 Z",
      "M0 168 C110 158 220 150 300 142 S390 132 420 134 V168 Z",
    ],
    light: [258, 90],
  },
  // Islands in a calm sea.
  {
    layers: [
      "M214 132 C232 130 244 104 266 102 S298 124 312 126 S344 92 368 90 S404 112 420 116 V132 Z",
      "M60 168 C60 140 150 132 240 132 H420 V168 Z",
      "M20 168 C90 150 180 152 260 149 S380 146 420 148 V168 Z",
    ],
    light: [256, 94],
  },
  // Mountains.
  {
    layers: [
      "M150 168 L226 108 L248 122 L304 66 L332 96 L356 78 L420 124 V168 Z",
      "M70 168 L186 132 L232 142 L292 108 L346 136 L388 116 L420 130 V168 Z",
      "M0 168 C120 156 240 152 320 146 S400 142 420 144 V168 Z",
    ],
    light: [254, 92],
  },
  // Dunes.
  {
    layers: [
      "M110 168 C210 160 262 92 330 88 C372 88 388 112 420 118 V168 Z",
      "M30 168 C150 164 214 118 276 116 C330 116 352 146 420 128 V168 Z",
      "M0 168 C140 166 250 138 330 138 C372 138 396 148 420 150 V168 Z",
    ],
    light: [258, 90],
  },
  // Pines above a lake.
  {
    layers: [
      "M140 168 C220 138 270 104 330 98 S394 104 420 92 V168 Z",
      "M226 140 L238 108 L250 140 L262 112 L274 140 L290 98 L306 140 L318 116 L330 140 L344 104 L358 140 L372 118 L386 140 L402 100 L420 140 V168 H200 Z",
      "M40 168 C120 146 220 142 300 142 H420 V168 Z",
    ],
    light: [256, 92],
  },
];

const STARS = [
  [238, 76],
  [306, 84],
  [352, 76],
  [404, 82],
] as const;

interface LandscapeProps {
  /** One of five, counted from 1; any other number counts on from the first. */
  readonly variant?: number | undefined;
  readonly className?: string;
}

/** Where the companion is at home: a quiet view in the theme's colours, by day or by night. */
export function Landscape({ variant = 1, className }: LandscapeProps) {
  const { layers, light } = SCENES[(Math.max(1, Math.trunc(variant)) - 1) % SCENES.length] as Scene;
  const [x, y] = light;
  return (
    <div
      aria-hidden="true"
      data-slot="landscape"
      className={cn(
        "pointer-events-none overflow-hidden bg-linear-to-b from-accent-soft to-surface text-accent [mask-image:linear-gradient(to_bottom,black_72%,transparent)]",
        className,
      )}
    >
      <svg
        viewBox="0 0 420 168"
        preserveAspectRatio="xMaxYMax slice"
        className="absolute right-0 h-full w-105 max-w-full [mask-image:linear-gradient(to_right,transparent,black_45%)]"
      >
        <circle data-light="" cx={x} cy={y} r="11" className="fill-warning-ink opacity-35 dark:hidden" />
        <g data-light="" className="hidden fill-ink opacity-60 dark:block">
          <path d={`M${x} ${y - 10} a10 10 0 1 0 9 14 a8 8 0 0 1 -9 -14 Z`} />
          {STARS.map(([left, top]) => (
            <circle key={left} cx={left} cy={top} r="1" />
          ))}
        </g>
        {layers.map((layer, index) => (
          <path key={layer} d={layer} fill="currentColor" opacity={0.14 + index * 0.1} />
        ))}
      </svg>
    </div>
  );
}
