// What a person waits for in the tag register with 10,000 tags, and the same steps on the bare page.
import { copyFile, mkdtemp, rm } from "node:fs/promises";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import { type BrowserContext, type CDPSession, chromium, type Page } from "playwright-core";
import { startGateway } from "../../gateway/gateway.ts";
import { password, user } from "../../gateway/testData.ts";
import { emptyFrames, slowestLetter } from "./feel.ts";
import { daily, measureDaily, middle, noteFirstRow } from "./lists.ts";
import { shopOnPhone } from "./shop.ts";
import { browserOptions, launch } from "../browser.ts";

/**
 * Records are made in whole batches of 100, so a figure that isn't a multiple of 100 is rounded
 * up. The searches below look for the numbers 04242 to 04246, so there must be more than 4,246 of
 * them.
 */
const RECORDS = 10_000;
const ROUNDS = 5;
/** What takes a few frames of the screen is done several times in a round. */
const TIMES = 5;

interface Subject {
  path: string;
  /** First cell of the first row. */
  cell: string;
  search: string;
  /** The name in the open form. */
  field: string;
}

const client: Subject = {
  path: "/tags",
  cell: '[role="gridcell"]',
  search: 'input[aria-label="Buscar na lista"]',
  field: 'form input, .f-form-view input[type="text"]',
};
const bare: Subject = { path: "/bare.html", cell: "td", search: "#search", field: 'input[name="name"]' };

/** The bare page is served as the client is, with the same cache. */
const bareFiles = { "bare.html": "bare.html", "bare.js": "assets/bare.js" };
const served = (path: string) => new URL(`../../dist/${path}`, import.meta.url);
for (const [name, path] of Object.entries(bareFiles)) await copyFile(new URL(name, import.meta.url), served(path));

const gateway = await startGateway({ port: 0, dataFolder: process.env.ORBIVA_DATA!, email: user, password });
const browser = await launch();

async function api<T>(path: string, body: object, headers: Record<string, string> = {}): Promise<T> {
  const answer = await fetch(`${gateway.address}/api${path}`, {
    method: "POST",
    headers: { "content-type": "application/json", ...headers },
    body: JSON.stringify(body),
  });
  if (!answer.ok) throw new Error(`${path}: ${await answer.text()}`);
  return (await answer.json()) as T;
}

const login = await api<{ token: string; defaultOrgId: string; user: object; orgs: { id: string }[] }>("/users/login", {
  username: user,
  password,
});
const headers = { Token: login.token, "Grpc-Metadata-tenant": login.defaultOrgId };
// Each batch is awaited before the next, so at most 100 requests are open at once. The batch at
// 4,200 runs from ETIQUETA 04200 to ETIQUETA 04299.
for (let at = 0; at < RECORDS; at += 100) {
  const batch = Array.from({ length: 100 }, (_, index) => `ETIQUETA ${String(at + index).padStart(5, "0")}`);
  await Promise.all(batch.map((name) => api("/tags", { tag: { name, type: "PERSON", color: "#2563eb" } }, headers)));
}

/**
 * A browser with an empty cache, in which the user is signed in already. It has a profile, as people's browsers do: a
 * private window would compile all scripts anew at every visit.
 */
async function signedIn(): Promise<BrowserContext> {
  const context = await browser.newContext({ viewport: { width: 1366, height: 768 }, locale: "pt-BR" });
  const page = await context.newPage();
  await page.goto(`${gateway.address}/login`);
  await page.getByRole("textbox", { name: "E-mail" }).fill(user);
  await page.getByLabel("Senha", { exact: true }).fill(password);
  await page.keyboard.press("Enter");
  await page.waitForURL((address) => address.pathname !== "/login");
  const session = await page.evaluate(() => ({ ...sessionStorage }));
  await context.close();
  const profile = await mkdtemp(join(process.env.ORBIVA_DATA!, "browser-"));
  // Without the emulated colours that every new page would be told about.
  const asItIs = { colorScheme: null, reducedMotion: null, forcedColors: null, contrast: null } as const;
  // A persistent context has a browser process of its own, so closing it ends that browser and
  // leaves the shared `browser` running. The new profile folder makes each call start with nothing
  // cached.
  const fresh = await chromium.launchPersistentContext(profile, {
    ...browserOptions,
    ...asItIs,
    viewport: { width: 1366, height: 768 },
    locale: "pt-BR",
  });
  // Runs before the page's own scripts at each navigation, so the client finds the session when it
  // starts. `sessionStorage` belongs to one tab, so each new page starts empty and is filled here
  // once.
  await fresh.addInitScript((stored) => {
    // Only at the first visit: what a page leaves behind is there at the next.
    if (!sessionStorage.length)
      for (const [key, value] of Object.entries(stored)) sessionStorage.setItem(key, value as string);
  }, session);
  return fresh;
}

/** Milliseconds from the last input, or from the start of the page, until `test` holds in a drawn frame. */
function until(page: Page, test: string): Promise<number> {
  // Callers start this without awaiting it, then send the input, then await the result. The test
  // must therefore not hold yet when the call is made, or the time is taken from an older mark.
  return page.evaluate(
    (source) =>
      new Promise<number>((resolve, reject) => {
        const holds = new Function(`return ${source}`) as () => unknown;
        const start = (window as { started?: number }).started ?? 0;
        const look = () => {
          // The mark is read anew at each look, because the input comes after the watching began.
          // With a mark at 5,000 and the test first holding at 5,040 the result is 40; without a
          // mark the count runs from the start of the page.
          const passed = performance.now() - ((window as { started?: number }).started ?? start);
          if (holds()) resolve(passed);
          else if (passed > 30_000) reject(new Error(`${location.pathname} never showed: ${source}`));
          else requestAnimationFrame(look);
        };
        look();
      }),
    test,
  );
}

/**
 * Has to be awaited before the input is sent. The listener sits on the document in the capture
 * phase, so the clock starts before handlers on the elements do their work, and it goes after one
 * event, so a later key doesn't move the mark.
 */
const markInput = (page: Page, event: string) =>
  page.evaluate((name) => {
    document.addEventListener(name, () => ((window as { started?: number }).started = performance.now()), {
      capture: true,
      once: true,
    });
  }, event);

/** How long the last call to a path was on its way. */
const lastCall = (page: Page) =>
  page.evaluate(() => {
    const calls = (performance.getEntriesByType("resource") as PerformanceResourceTiming[]).filter(({ name }) =>
      name.endsWith("/tags/list"),
    );
    return calls.length ? calls.at(-1)!.duration : 0;
  });

/**
 * The steps build on each other in one page: visits first, then searches that narrow the list,
 * then the double click on the row that the last search left. A new signed-in context per call
 * keeps the first visit cold.
 */
async function measure({ path, cell, search, field }: Subject) {
  const context = await signedIn();
  await noteFirstRow(context, cell);
  const page = await context.newPage();
  const visit = async () => {
    await page.goto(gateway.address + path);
    // The first question brings the tool's own 300 kB of script into the page, so it waits until the page rests.
    await page.waitForTimeout(1500);
    const rowsAt = await page.waitForFunction(() => (window as { rowsAt?: number }).rowsAt);
    return (await rowsAt.jsonValue())!;
  };
  const cold = await visit();
  // The worker keeps the files from the second visit on, and the browser what it compiled of them two visits later.
  for (let early = 0; early < 3; early++) await visit();
  const visits: number[] = [];
  for (let time = 0; time < TIMES; time++) visits.push(await visit());

  const searches: number[] = [];
  const box = page.locator(search).first();
  // Counting down gives 04246, 04245 and so on to 04242. Each number is new, so the row of the
  // former search can't satisfy the test, and the last one leaves 04242 in the first row for the
  // form below.
  for (let time = TIMES; time > 0; time--) {
    const number = `0424${time + 1}`;
    await box.fill(`ETIQUETA ${number}`);
    await markInput(page, "keydown");
    const filtered = until(page, `document.querySelector(${JSON.stringify(cell)})?.textContent.includes("${number}")`);
    await box.press("Enter");
    // The rows are awaited first, so by then the call of this search, if it made one, is among the
    // page's entries. A wait of 180 ms with a call of 120 ms counts as 60 ms.
    searches.push((await filtered) - (await lastCall(page)));
    await page.waitForTimeout(300);
  }

  await markInput(page, "dblclick");
  // The search box holds 04242 too, and a form may have hidden inputs, so the type and
  // `offsetParent` are checked as well: the time ends at a visible field that contains the name.
  const opened = until(
    page,
    `[...document.querySelectorAll(${JSON.stringify(field)})].some((input) => input.value.includes("04242") && input.type !== "search" && input.offsetParent)`,
  );
  await page.locator(cell).first().dblclick();
  const form = await opened;

  const devtools: CDPSession = await context.newCDPSession(page);
  await devtools.send("HeapProfiler.collectGarbage");
  await devtools.send("Performance.enable");
  const { metrics } = await devtools.send("Performance.getMetrics");
  const memory = metrics.find(({ name }) => name === "JSHeapUsedSize")!.value / 1e6;
  await context.close();
  return { cold, warm: middle(visits), filter: middle(searches), form, memory };
}

async function feel() {
  const context = await signedIn();
  const page = await context.newPage();
  await page.goto(gateway.address + client.path);
  await page.locator(client.cell).first().waitFor();
  await page.waitForTimeout(1500);
  const empty = await emptyFrames(page);
  await page.goto(`${gateway.address}/pessoas`);
  const letters = await slowestLetter(page);
  await context.close();
  return { empty, ...letters };
}

/** Compressed size of all scripts that a page loads until it rests. */
async function scripts(context: BrowserContext, path: string, shown: string): Promise<number> {
  const page = await context.newPage();
  const sizes: Promise<number>[] = [];
  // Listening starts before the navigation, so that the first scripts are counted too. The bodies
  // are read while the page loads on, and their sizes are awaited together at the end.
  page.on("response", (response) => {
    if (response.request().resourceType() === "script")
      sizes.push(response.body().then((body) => gzipSync(body).length));
  });
  await page.goto(gateway.address + path, { waitUntil: "networkidle" });
  await page.locator(shown).first().waitFor();
  return (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0) / 1024;
}

/** From the scanner's Enter to the line on the screen, with three scans a second; also how many of them got lost. */
async function tillScans() {
  const SCANS = 12;
  const context = await signedIn();
  const page = await context.newPage();
  await page.goto(`${gateway.address}/pdv`);
  await page.locator(".item-entry__input").waitFor();
  await page.waitForTimeout(1500);
  const { produtoList } = await api<{ produtoList: { codigoBarra?: string; variations?: object }[] }>(
    "/produtos/list",
    { filter: { limit: 200 } },
    headers,
  );
  // One with variations asks which.
  const codes = produtoList
    .flatMap(({ codigoBarra, variations }) =>
      variations && Object.keys(variations).length > 0 ? [] : codigoBarra || [],
    )
    .slice(0, SCANS);
  const waits: number[] = [];
  // The scan at `index` is done when more than `index` lines show: the third one, at index 2,
  // waits for three lines. This counts on a till that starts empty and on each code making a line
  // of its own.
  for (const [index, code] of codes.entries()) {
    await page.keyboard.type(code);
    // Marked after the code is typed: its characters are key presses as well, and the first of
    // them would use up the listener that is meant for Enter.
    await markInput(page, "keydown");
    const shown = until(page, `document.querySelectorAll(".pdv-items li").length > ${index}`);
    await page.keyboard.press("Enter");
    waits.push(await shown);
    // Keeps the pace at three a second: after a wait of 80 ms the pause is 253 ms, after one of
    // 333 ms or more there is none.
    await page.waitForTimeout(Math.max(0, 333 - waits.at(-1)!));
  }
  const lost = codes.length - (await page.locator(".pdv-items li").count());
  await context.close();
  return { slowest: Math.max(...waits), lost };
}

type Figures = Awaited<ReturnType<typeof measure>>;
const median = (figures: Figures[]): Figures => {
  const all = (key: keyof Figures) => middle(figures.map((figure) => figure[key]));
  return { cold: all("cold"), warm: all("warm"), filter: all("filter"), form: all("form"), memory: all("memory") };
};

const signInSize = await scripts(await browser.newContext(), "/login", 'input[type="password"]');
const listSize = await scripts(await signedIn(), client.path, client.cell);
const runs: Record<"client" | "bare", Figures[]> = { client: [], bare: [] };
// The two pages take turns, so that a slow spell of the machine falls on both and not on one side
// of the ratio.
for (let round = 0; round < ROUNDS; round++) {
  runs.bare.push(await measure(bare));
  runs.client.push(await measure(client));
}
const opened = await measureDaily(signedIn, gateway.address, ROUNDS);
const hand = await feel();
// One slow moment of the machine in a single round would pass for the till's own.
const tills: Awaited<ReturnType<typeof tillScans>>[] = [];
while (tills.length < ROUNDS) tills.push(await tillScans());
const till = {
  slowest: middle(tills.map(({ slowest }) => slowest)),
  lost: tills.reduce((sum, { lost }) => sum + lost, 0),
};
const shop = await shopOnPhone(browser, gateway.address, ROUNDS);
const [ours, plain] = [median(runs.client), median(runs.bare)];

/**
 * The bare page's figure is taken as at least 1, since it can be near zero once the request is
 * subtracted. With 12 ms against 0.4 ms the ratio is 12.0, not 30.0.
 */
const against = (key: keyof Figures, unit = "ms") => [
  `${ours[key].toFixed(0)} ${unit}`,
  `${plain[key].toFixed(0)} ${unit}`,
  `${(ours[key] / Math.max(plain[key], 1)).toFixed(1)} ×`,
];
const table = [
  ["", "client", "bare page", "ratio", "target"],
  ["compressed JavaScript to sign in", `${signInSize.toFixed(0)} KB`, "", "", "150 KB"],
  ["compressed JavaScript to the first list", `${listSize.toFixed(0)} KB`, "", "", "500 KB"],
  ["first rows as people see them, cold cache", ...against("cold"), "4 ×"],
  ["first rows as people see them, warm cache", ...against("warm"), "2.5 ×"],
  ["Enter to filtered rows, without the request", ...against("filter"), "1 ×"],
  ["double click to the open form", ...against("form"), "1.5 ×"],
  ["memory", ...against("memory", "MB"), ""],
  ["frames with an empty row in fast scrolling", `${hand.empty.toFixed(1)} %`, "", "", "0 %"],
  [`slowest of the scans at the till, ${till.lost} lost`, `${till.slowest.toFixed(0)} ms`, "", "", "200 ms"],
  ["online store on a slow phone line, first products", `${shop.first.toFixed(0)} ms`, "", "", "2500 ms"],
  ["tap on one of them until it can be bought", `${shop.product.toFixed(0)} ms`, "", "", "300 ms"],
  [`slowest letter in a form of ${hand.fields} fields`, `${hand.slowest.toFixed(0)} ms`, "", "", "50 ms"],
];
/**
 * The first column is set to the left, the others to the right. Column widths come from the cells
 * of all rows, so each row needs as many cells as the heading, empty ones included.
 */
function print(table: string[][]) {
  const widths = table[0]!.map((_, column) => Math.max(...table.map((row) => row[column]!.length)));
  for (const row of table)
    console.log(
      row.map((text, column) => (column ? text.padStart(widths[column]!) : text.padEnd(widths[column]!))).join("   "),
    );
}
console.log(`\n${RECORDS.toLocaleString("en")} records, median of ${ROUNDS} rounds\n`);
print(table);

/**
 * The first entry is the measure for the others and for itself, where it gives 1.00 ×. Names are
 * taken from `daily` by position, so both lists have to keep the same order.
 */
const simplest = opened[0]!;
const besides = (figure: number, tags: number) => `${figure.toFixed(0)} ms, ${(figure / tags).toFixed(2)} ×`;
console.log("\nWhat people open all day, beside the simplest list; target 1.2 × and 50 KB more\n");
print([
  ["", "first rows, cold", "warm", "first record", "scripts before them", "files"],
  ...opened.map(({ cold, warm, record, scripts, files }, index) => [
    daily[index]!.name,
    besides(cold, simplest.cold),
    besides(warm, simplest.warm),
    record ? `${record.toFixed(0)} ms` : "",
    `${scripts.toFixed(0)} KB, +${(scripts - simplest.scripts).toFixed(0)}`,
    String(files),
  ]),
]);

await browser.close();
await gateway.close();
for (const path of Object.values(bareFiles)) await rm(served(path));
process.exit(0);
