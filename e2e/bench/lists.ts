// What people open all day, beside the simplest list: how long until the first row, and how many scripts that takes.
import { readFile } from "node:fs/promises";
import { gzipSync } from "node:zlib";
import type { BrowserContext } from "playwright-core";

const row = '[role="gridcell"]';
export const daily = [
  { name: "tags", path: "/tags", shown: row },
  { name: "people", path: "/pessoas", shown: row },
  { name: "products", path: "/produtos", shown: row },
  { name: "orders", path: "/pedidos", shown: row },
  { name: "till, until it takes an item", path: "/pdv", shown: ".item-entry__input" },
];

/** Visits before the browser has kept what it compiled. */
const EARLY = 3;
const WARM = 5;

export interface Opened {
  cold: number;
  warm: number;
  /** Compressed, in KB, as far as they were there before the first row; without what comes by itself, sooner or later. */
  scripts: number;
  files: number;
}

export const middle = (figures: number[]) => figures.sort((a, b) => a - b)[Math.floor(figures.length / 2)]!;

/** Has each page note when its first row is drawn: asked from outside, it would answer only after the work that follows. */
export const noteFirstRow = (context: BrowserContext, cell: string) =>
  context.addInitScript((selector) => {
    const look = () => {
      if ([...document.querySelectorAll(selector)].some((found) => found.matches("input") || found.textContent?.trim())) (window as { rowsAt?: number }).rowsAt = performance.now();
      else requestAnimationFrame(look);
    };
    requestAnimationFrame(look);
  }, cell);

const sizes = new Map<string, Promise<number>>();
const sizeOf = (path: string) => {
  if (!sizes.has(path)) sizes.set(path, readFile(new URL(`../../dist${path}`, import.meta.url)).then((content) => gzipSync(content).length / 1024));
  return sizes.get(path)!;
};

/** Opens a page in a browser with an empty cache, and then again and again. */
async function openPage(context: BrowserContext, address: string, { path, shown }: (typeof daily)[number]): Promise<Opened> {
  await noteFirstRow(context, shown);
  const page = await context.newPage();
  const visit = async () => {
    await page.goto(address + path);
    await page.waitForTimeout(1000);
    return (await (await page.waitForFunction(() => (window as { rowsAt?: number }).rowsAt)).jsonValue())!;
  };
  const cold = await visit();
  const scripts = await page.evaluate(() =>
    (performance.getEntriesByType("resource") as PerformanceResourceTiming[])
      .filter(({ name, responseEnd }) => /\/(?!engine-|around-)[^/]+\.js$/.test(name) && responseEnd < (window as { rowsAt?: number }).rowsAt!)
      .map(({ name }) => new URL(name).pathname),
  );
  for (let early = 0; early < EARLY; early++) await visit();
  const visits: number[] = [];
  for (let time = 0; time < WARM; time++) visits.push(await visit());
  const loaded = await Promise.all([...new Set(scripts)].map(sizeOf));
  return { cold, warm: middle(visits), scripts: loaded.reduce((sum, size) => sum + size, 0), files: loaded.length };
}

/** Medians of interleaved rounds, so that what else the machine does meets all of them alike. */
export async function measureDaily(signedIn: () => Promise<BrowserContext>, address: string, rounds: number): Promise<Opened[]> {
  const runs: Opened[][] = daily.map(() => []);
  for (let round = 0; round < rounds; round++) {
    for (const [index, subject] of daily.entries()) {
      const context = await signedIn();
      runs[index]!.push(await openPage(context, address, subject));
      await context.close();
    }
  }
  return runs.map((figures) => {
    const all = (key: keyof Opened) => middle(figures.map((figure) => figure[key]));
    return { cold: all("cold"), warm: all("warm"), scripts: all("scripts"), files: all("files") };
  });
}
