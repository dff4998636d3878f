// What a visitor of the online store waits for on his phone, on a slow line.
import type { Browser } from "playwright-core";
import { phone } from "../browser.ts";
import { middle } from "./lists.ts";

const STORE = "/loja/emporio-serra-azul";
/** 1.6 Mbit/s, and 150 ms until an answer begins. */
const line = { offline: false, latency: 150, downloadThroughput: 200_000, uploadThroughput: 94_000 };

/** Milliseconds until the first products show, and from the tap on one until it can be bought. */
export async function shopOnPhone(
  browser: Browser,
  address: string,
  rounds: number,
): Promise<{ first: number; product: number }> {
  const [first, product]: number[][] = [[], []];
  for (let round = 0; round < rounds; round++) {
    const context = await browser.newContext({ ...phone, locale: "pt-BR" });
    const page = await context.newPage();
    const devtools = await context.newCDPSession(page);
    await devtools.send("Network.emulateNetworkConditions", line);
    await page.addInitScript(() => {
      const until = (test: () => unknown, name: string, start: number) => {
        const look = () =>
          test()
            ? ((window as unknown as Record<string, number>)[name] = performance.now() - start)
            : requestAnimationFrame(look);
        look();
      };
      until(() => document.querySelector(".product-card"), "first", 0);
      document.addEventListener(
        "click",
        () =>
          until(() => document.querySelector(".product__actions .shop-button:enabled"), "product", performance.now()),
        { capture: true, once: true },
      );
    });
    const time = async (name: string) =>
      (await (
        await page.waitForFunction((key) => (window as unknown as Record<string, number>)[key], name)
      ).jsonValue())!;
    await page.goto(address + STORE);
    first.push(await time("first"));
    await page.locator(".product-card__name").first().tap();
    product.push(await time("product"));
    await context.close();
  }
  return { first: middle(first), product: middle(product) };
}
