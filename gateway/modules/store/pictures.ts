/** Draws product pictures for the sample stores. */
import { mix, writePng, type Color, type Painter } from "../../core/samples/picture.ts";

const SIZE = [480, 480] as const;

const clamp = (value: number) => Math.min(1, Math.max(0, value));

type Part = readonly [color: Color, cx: number, cy: number, width: number, height: number, radius: number];

/** Faster than `Math.hypot`, which matters for a million points. */
const distance = (x: number, y: number) => Math.sqrt(x * x + y * y);

/** Distance of a point from a rectangle with rounded corners. */
const outside = (x: number, y: number, [, cx, cy, width, height, radius]: Part) => {
  const dx = Math.abs(x - cx) - width / 2 + radius;
  const dy = Math.abs(y - cy) - height / 2 + radius;
  return distance(Math.max(dx, 0), Math.max(dy, 0)) + Math.min(Math.max(dx, dy), 0) - radius;
};

const white: Color = [255, 255, 255];
const dark: Color = [52, 48, 44];

/** Draws shapes on a light background, from back to front. */
function still(ground: Color, parts: readonly Part[]): Painter {
  const [top, bottom, shadow] = [mix(ground, white, 0.75), mix(ground, white, 0.45), mix(ground, dark, 0.35)];
  const painted = parts.map((part) => ({
    part,
    light: mix(part[0], white, 0.14),
    usual: mix(part[0], dark, 0.05),
    lightUntil: part[1] - part[3] * 0.2,
  }));
  return (x, y) => {
    const shade = clamp(1 - distance((x - 0.5) / 1.9, (y - 0.855) / 0.28) * 6);
    let color = mix(mix(top, bottom, y), shadow, shade * 0.35);
    for (const { part, light, usual, lightUntil } of painted) {
      const cover = clamp(0.5 - outside(x, y, part) * SIZE[0]);
      if (cover > 0) color = mix(color, x < lightUntil ? light : usual, cover);
    }
    return color;
  };
}

type Drawing = (own: Color) => readonly Part[];
const label = (cy: number, width: number, height: number): Part[] => [
  [[250, 246, 236], 0.5, cy, width, height, 0.012],
  [[120, 104, 88], 0.5, cy - height * 0.14, width * 0.55, 0.014, 0.007],
  [[176, 160, 140], 0.5, cy + height * 0.16, width * 0.38, 0.01, 0.005],
];

const drawings: Record<string, Drawing> = {
  pote: (own) => [
    [own, 0.5, 0.58, 0.42, 0.52, 0.08],
    [[210, 180, 120], 0.5, 0.29, 0.38, 0.09, 0.02],
    ...label(0.6, 0.42, 0.2),
  ],
  garrafa: (own) => [
    [own, 0.5, 0.26, 0.09, 0.28, 0.02],
    [own, 0.5, 0.62, 0.24, 0.5, 0.06],
    [[120, 30, 40], 0.5, 0.16, 0.1, 0.1, 0.015],
    ...label(0.66, 0.24, 0.2),
  ],
  pacote: (own) => [
    [own, 0.5, 0.55, 0.44, 0.6, 0.03],
    [mix(own, dark, 0.25), 0.5, 0.27, 0.44, 0.06, 0.01],
    ...label(0.58, 0.32, 0.22),
  ],
  queijo: (own) => [
    [mix(own, dark, 0.12), 0.5, 0.66, 0.66, 0.28, 0.12],
    [own, 0.5, 0.56, 0.66, 0.28, 0.14],
    [mix(own, dark, 0.18), 0.36, 0.54, 0.07, 0.05, 0.025],
    [mix(own, dark, 0.18), 0.6, 0.6, 0.05, 0.04, 0.02],
    [mix(own, dark, 0.18), 0.55, 0.49, 0.04, 0.03, 0.015],
  ],
  caneca: (own) => [
    [own, 0.68, 0.56, 0.2, 0.26, 0.09],
    [[244, 240, 232], 0.68, 0.56, 0.12, 0.17, 0.06],
    [own, 0.47, 0.57, 0.4, 0.46, 0.05],
    [mix(own, dark, 0.3), 0.47, 0.35, 0.4, 0.03, 0.015],
  ],
  avental: (own) => [
    [mix(own, dark, 0.2), 0.4, 0.24, 0.025, 0.26, 0.01],
    [mix(own, dark, 0.2), 0.6, 0.24, 0.025, 0.26, 0.01],
    [own, 0.5, 0.42, 0.3, 0.28, 0.03],
    [own, 0.5, 0.66, 0.56, 0.36, 0.05],
    [mix(own, dark, 0.16), 0.5, 0.66, 0.26, 0.15, 0.02],
  ],
  tabua: (own) => [
    [own, 0.5, 0.6, 0.62, 0.4, 0.06],
    [own, 0.5, 0.32, 0.12, 0.24, 0.05],
    [[244, 240, 232], 0.5, 0.25, 0.045, 0.045, 0.022],
    [mix(own, dark, 0.14), 0.5, 0.56, 0.52, 0.012, 0.005],
    [mix(own, dark, 0.14), 0.5, 0.66, 0.48, 0.012, 0.005],
  ],
  cesta: (own) => [
    [[190, 60, 60], 0.36, 0.42, 0.14, 0.26, 0.04],
    [[230, 190, 90], 0.52, 0.38, 0.13, 0.32, 0.03],
    [[90, 120, 80], 0.67, 0.43, 0.13, 0.24, 0.05],
    [own, 0.5, 0.67, 0.64, 0.34, 0.07],
    [mix(own, dark, 0.2), 0.5, 0.55, 0.68, 0.05, 0.02],
    [mix(own, dark, 0.12), 0.5, 0.68, 0.6, 0.02, 0.01],
  ],
  servico: (own) => [
    [own, 0.5, 0.52, 0.56, 0.56, 0.28],
    [white, 0.5, 0.52, 0.34, 0.06, 0.03],
    [white, 0.5, 0.52, 0.06, 0.34, 0.03],
  ],
  vitrine: (own) => [
    [mix(own, dark, 0.35), 0.5, 0.8, 1.2, 0.5, 0.02],
    [[186, 120, 62], 0.22, 0.5, 0.13, 0.2, 0.03],
    [[130, 40, 52], 0.37, 0.44, 0.07, 0.32, 0.03],
    [[236, 214, 150], 0.55, 0.53, 0.2, 0.13, 0.06],
    [[94, 112, 76], 0.72, 0.48, 0.1, 0.24, 0.02],
    [[214, 166, 84], 0.86, 0.51, 0.12, 0.18, 0.03],
  ],
};

const colors: Record<string, Color> = {
  mel: [214, 142, 40],
  vinho: [104, 28, 44],
  claro: [216, 206, 150],
  rosa: [222, 140, 140],
  cafe: [92, 62, 44],
  creme: [238, 214, 158],
  verde: [82, 118, 78],
  azul: [74, 110, 150],
  terra: [186, 98, 66],
  madeira: [186, 138, 88],
  vermelho: [176, 52, 46],
  palha: [198, 158, 98],
  branco: [236, 234, 228],
  lilas: [120, 104, 164],
};

const drawn = new Map<string, Buffer>();

/** Draws a picture by name, such as "pote-mel"; nothing for an unknown one. */
export function drawSample(name: string): Buffer | undefined {
  const [shape = "", color = ""] = name.split("-");
  const [drawing, own] = [
    Object.hasOwn(drawings, shape) && drawings[shape],
    Object.hasOwn(colors, color) && colors[color],
  ];
  if (!drawing || !own) return undefined;
  const known = drawn.get(name) ?? writePng(still(own, drawing(own)), SIZE);
  drawn.set(name, known);
  return known;
}

export const samplePicture = (name: string): string => `/api/public/exemplos/${name}.png`;
