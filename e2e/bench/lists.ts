// What people open all day, beside the simplest list: how long until the first row, and how many scripts that takes.
import { readFile } from "node:fs/promises";
import { gzipSync } from "node:zlib";
import type { BrowserContext, Page } from "playwright-core";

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
  /** From the click on a record to its form, while none was open yet; nothing at the till. */
  record?: number;
  /** Compressed, in KB, as far as they were there before the first row; without what comes by itself, sooner or later. */
  scripts: number;
  files: number;
}

export const middle = (figures: number[]) => figures.sort((a, b) => a - b)[Math.floor(figures.length / 2)]!;

/** Has each page note when its first row is drawn: asked from outside, it would answer only after the work that follows. */
export const noteFirstRow = (context: BrowserContext, cell: string) =>
  context.addInitScript((selector) => {
    const look = () => {
      if ([...document.querySelectorAll(selector)].some((found) => found.matches("input") || found.textContent?.trim()))
        (window as { rowsAt?: number }).rowsAt = performance.now();
      else requestAnimationFrame(look);
    };
    requestAnimationFrame(look);
  }, cell);

/** Opens the first record of a list that has just come to rest. */
async function openRecord(page: Page): Promise<number> {
  await page.evaluate(() => {
    const isFilled = (field: HTMLInputElement) =>
      field.value && !field.closest("[inert]") && field.checkVisibility({ visibilityProperty: true });
    const onClick = () => {
      const start = performance.now();
      const look = () => {
        const fields = [...document.querySelectorAll<HTMLInputElement>(".crud-detail__fields input")];
        if (fields.some(isFilled)) (window as { recordAfter?: number }).recordAfter = performance.now() - start;
        else requestAnimationFrame(look);
      };
      requestAnimationFrame(look);
    };
    document.addEventListener("click", onClick, { capture: true, once: true });
  });
  await page.locator("a.open-record-link").first().click();
  return (await (await page.waitForFunction(() => (window as { recordAfter?: number }).recordAfter)).jsonValue())!;
}

const sizes = new Map<string, Promise<number>>();
const sizeOf = (path: string) => {
  if (!sizes.has(path))
    sizes.set(
      path,
      readFile(new URL(`../../dist${path}`, import.meta.url)).then((content) => gzipSync(content).length / 1024),
    );
  return sizes.get(path)!;
};

/** Opens a page in a browser with an empty cache, and then until the browser has settled. */
async function openPage(context: BrowserContext, address: string, { path, shown }: (typeof daily)[number]) {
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
      .filter(
        ({ name, responseEnd }) =>
          /\/(?!engine-|around-)[^/]+\.js$/.test(name) && responseEnd < (window as { rowsAt?: number }).rowsAt!,
      )
      .map(({ name }) => new URL(name).pathname),
  );
  for (let early = 0; early < EARLY; early++) await visit();
  const loaded = await Promise.all([...new Set(scripts)].map(sizeOf));
  return { cold, scripts: loaded.reduce((sum, size) => sum + size, 0), files: loaded.length, visit, page };
}

/** Medians of interleaved visits, so that what else the machine does meets all pages alike. */
export async function measureDaily(
  signedIn: () => Promise<BrowserContext>,
  address: string,
  rounds: number,
): Promise<Opened[]> {
  const warm: number[][] = daily.map(() => []);
  const records: number[][] = daily.map(() => []);
  const first: Omit<Opened, "warm" | "record">[][] = daily.map(() => []);
  for (let round = 0; round < rounds; round++) {
    const contexts: BrowserContext[] = [];
    const visits: (() => Promise<number>)[] = [];
    const pages: Page[] = [];
    for (const place of daily.keys()) {
      // Each page comes first once: the more browsers are open, the longer the next one takes.
      const index = (place + round) % daily.length;
      const context = await signedIn();
      const { visit, page, ...figures } = await openPage(context, address, daily[index]!);
      contexts.push(context);
      visits[index] = visit;
      pages[index] = page;
      first[index]!.push(figures);
    }
    for (let time = 0; time < WARM; time++)
      for (const [index, visit] of visits.entries()) warm[index]!.push(await visit());
    for (const [index, page] of pages.entries())
      if (daily[index]!.shown === row) records[index]!.push(await openRecord(page));
    for (const context of contexts) await context.close();
  }
  return first.map((figures, index) => {
    const all = (key: "cold" | "scripts" | "files") => middle(figures.map((figure) => figure[key]));
    return {
      cold: all("cold"),
      warm: middle(warm[index]!),
      record: middle(records[index]!),
      scripts: all("scripts"),
      files: all("files"),
    };
  });
}
