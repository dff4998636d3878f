/** A simulated bank of photos with a few drawn pictures, so that the picker works without an account. */
import { readFileSync } from "node:fs";
import { mix, shapes, within, writePng, type Color, type Painter } from "../../core/samples/picture.ts";
import { fold } from "../../core/filter.ts";

/**
 * The id must be unique: it finds the scene, keys the cache of drawings and names the video file.
 */
export interface Scene {
  id: string;
  title: string;
  /**
   * Searched together with the title, by parts of words: "padaria" finds both the coffee and the
   * bread, "padaria mesa" only the coffee.
   */
  words: string;
  paint: Painter;
  /** Whether the folder "videos" has a video of the scene. */
  hasVideo?: boolean;
}

const scenes: Scene[] = [
  {
    id: "cafe",
    title: "Xícara de café",
    words: "café bebida padaria mesa",
    hasVideo: true,
    paint: shapes(
      [245, 232, 214],
      [214, 186, 150],
      [[255, 255, 255], 0.5, 0.72, 0.34, 0.14],
      [[250, 250, 250], 0.5, 0.5, 0.2, 0.26],
      [[84, 52, 32], 0.5, 0.38, 0.16, 0.08],
    ),
  },
  {
    id: "pao",
    title: "Pão na tábua",
    words: "pão padaria comida café da manhã",
    paint: shapes(
      [236, 222, 200],
      [176, 132, 88],
      [[140, 92, 52], 0.5, 0.72, 0.42, 0.12],
      [[206, 150, 84], 0.5, 0.52, 0.32, 0.22],
      [[232, 188, 124], 0.42, 0.46, 0.1, 0.05],
      [[232, 188, 124], 0.6, 0.46, 0.1, 0.05],
    ),
  },
  {
    id: "praia",
    title: "Praia ao amanhecer",
    words: "praia mar sol verão férias",
    hasVideo: true,
    // The first case that fits wins, so the sun comes before the sky, and its y < 0.5 test keeps
    // it above the horizon. The factor y * 2 spreads the sky's two colours from 0 at the top to 1
    // at the horizon.
    paint: (x, y) =>
      within(x, y, [0.7, 0.42, 0.08, 0.12]) && y < 0.5
        ? [255, 214, 120]
        : y < 0.5
          ? mix([120, 180, 230], [255, 196, 150], y * 2)
          : y < 0.74
            ? [52, 128, 168]
            : [236, 212, 168],
  },
  {
    id: "flores",
    title: "Flores",
    words: "flores jardim presente primavera",
    paint: shapes(
      [214, 236, 214],
      [120, 176, 120],
      ...[0.25, 0.5, 0.75].flatMap((x): [Color, ...number[]][] => [
        [[222, 88, 130], x, 0.45, 0.1, 0.15],
        [[250, 214, 90], x, 0.45, 0.035, 0.05],
      ]),
    ),
  },
  {
    id: "montanha",
    title: "Montanhas de Minas",
    words: "montanha paisagem minas natureza verde",
    // The near ridge is tested first so that it covers the far one. At x = 0 it begins below y =
    // 0.62 and the far one below about 0.58, so y = 0.6 gets the far green and y = 0.5 the sky,
    // with a factor of 0.8.
    paint: (x, y) =>
      y > 0.62 + 0.1 * Math.sin(x * 7)
        ? [58, 110, 72]
        : y > 0.48 + 0.12 * Math.sin(x * 5 + 1)
          ? [92, 140, 104]
          : mix([150, 196, 236], [236, 236, 226], y * 1.6),
  },
  {
    id: "frutas",
    title: "Frutas",
    words: "frutas comida feira saúde mercado",
    paint: shapes(
      [250, 246, 232],
      [226, 206, 166],
      [[214, 62, 50], 0.3, 0.55, 0.13, 0.2],
      [[240, 150, 40], 0.53, 0.6, 0.13, 0.2],
      [[120, 170, 60], 0.74, 0.55, 0.12, 0.18],
    ),
  },
];

/** Finds pictures by their words, all of which must match. */
export const searchPictures = (query: string): Scene[] =>
  scenes.filter(({ title, words }) =>
    fold(query)
      .split(/\s+/)
      .filter(Boolean)
      .every((word) => fold(`${title} ${words}`).includes(word)),
  );

export const findPicture = (id: string): Scene | undefined => scenes.find((scene) => scene.id === id);

/**
 * Lives as long as the process and holds at most one picture per id.
 */
const drawn = new Map<string, Buffer>();

/**
 * Paints a scene on the first call and returns the same Buffer afterwards, so a caller that
 * changes the bytes changes them for everyone. Only the id is compared: another painter under a
 * known id would not be run.
 */
export function drawPicture({ id, paint }: Scene): Buffer {
  const known = drawn.get(id) ?? writePng(paint);
  drawn.set(id, known);
  return known;
}

/**
 * Reads the file anew on each call and throws if there is none, so check hasVideo first.
 */
export const videoOf = ({ id }: Scene): Buffer => readFileSync(new URL(`videos/${id}.webm`, import.meta.url));
