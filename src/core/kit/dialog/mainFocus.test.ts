// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { keepFocus } from "./mainFocus";

// With `matches: false` the page does not count as a touch screen; otherwise mainField would
// return nothing and the rows that expect a main field would fail.
beforeEach(() => vi.stubGlobal("matchMedia", () => ({ matches: false })));
afterEach(() => vi.unstubAllGlobals());

const button = (id: string) => `<button class="f-button is-primary is-contained" id="${id}"></button>`;
const dialog = (content: string) =>
  `<div data-overlay-role="dialog"><div class="f-dialog__content" tabindex="-1">${content}</div></div>`;

// Each page holds the element that will vanish, and the expected target has the id "a". In the
// third row the page's own main field must lose to the button in the window.
it.each([
  [
    "the main field of the page",
    `<main id="content"><button id="gone"></button>${button("b")}<input id="a" data-main-field></main>`,
    "a",
  ],
  ["its main button", `<main id="content"><button id="gone"></button>${button("a")}</main>`, "a"],
  [
    "the window in front",
    `<main id="content"><input data-main-field></main>${dialog(`<button id="gone"></button>${button("a")}`)}`,
    "a",
  ],
  ["a field of that window", `<main id="content"></main>${dialog(`<button id="gone"></button><input id="a">`)}`, "a"],
])("when what had the focus is gone, it goes to %s", async (_, content, id) => {
  keepFocus();
  document.body.innerHTML = content;
  const gone = document.getElementById("gone")!;
  // Blurring without a new target starts the 80 ms timer of keepFocus, and 120 ms outlasts it. The
  // element is still connected, so the focus must stay on the body.
  gone.focus();
  gone.blur();
  await new Promise((resolve) => setTimeout(resolve, 120));
  // Whoever left it himself stays where he is.
  expect(document.activeElement).toBe(document.body);
  gone.focus();
  gone.remove();
  // The keydown listener checks at once, so the new focus can be read without waiting.
  document.dispatchEvent(new KeyboardEvent("keydown", { key: "7" }));
  expect(document.activeElement?.id).toBe(id);
});
