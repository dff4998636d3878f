// What a hand feels rather than waits for: rows that keep up with the scroll wheel, letters that appear at once.
import type { Page } from "playwright-core";

/** Share of the drawn frames in which part of the list's window stood empty while it was scrolled fast, in percent. */
export async function emptyFrames(page: Page): Promise<number> {
  const grid = (await page.locator('[role="grid"], [role="treegrid"]').first().boundingBox())!;
  const [x, bottom] = [grid.x + 80, Math.min(grid.y + grid.height, 760)];
  await page.mouse.move(x, bottom - 100);
  const watched = page.evaluate(
    ({ left, heights }) =>
      new Promise<number>((resolve) => {
        let [frames, empty] = [0, 0];
        const end = performance.now() + 4000;
        const look = () => {
          frames++;
          const isRow = (y: number) => document.elementFromPoint(left, y)?.closest('[role="row"]')?.textContent?.trim();
          if (!heights.every(isRow)) empty++;
          if (performance.now() < end) requestAnimationFrame(look);
          else resolve((100 * empty) / frames);
        };
        look();
      }),
    { left: x, heights: [0.3, 0.5, 0.7, 0.9].map((share) => grid.y + (bottom - grid.y) * share) },
  );
  for (let turn = 0; turn < 70; turn++) {
    await page.mouse.wheel(0, 300);
    await page.waitForTimeout(50);
  }
  return watched;
}

/** The slowest of sixty letters, from the key to the frame that shows it, in a form of many fields. */
export async function slowestLetter(page: Page): Promise<{ fields: number; slowest: number }> {
  await page.getByRole("button", { name: "Incluir" }).click();
  await page.getByRole("textbox", { name: "Nome", exact: true }).click();
  await page.waitForTimeout(1000);
  await page.evaluate(() => {
    const times: number[] = ((window as { letters?: number[] }).letters = []);
    document.addEventListener(
      "keydown",
      () => {
        const pressed = performance.now();
        requestAnimationFrame(() => setTimeout(() => times.push(performance.now() - pressed)));
      },
      { capture: true },
    );
  });
  await page.keyboard.type("Comercial de Alimentos e Bebidas Nossa Senhora da Conceição", { delay: 40 });
  await page.waitForTimeout(200);
  return page.evaluate(() => ({
    fields: document.querySelectorAll(
      "form input, form select, form textarea, .f-form-view input, .f-form-view textarea",
    ).length,
    slowest: Math.max(...(window as { letters?: number[] }).letters!),
  }));
}
