// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, it } from "vitest";
import { useMainKeys } from "./mainKeys";

const pressed: string[] = [];
/**
 * The id doubles as the visible text, because F2 picks its button by the text and the click
 * listener records the id.
 */
const button = (id: string, more = "") =>
  `<button id="${id}" class="f-button is-primary is-contained" ${more}>${id}</button>`;
const frame = (content: string) => `<div data-overlay-role="dialog">${content}</div>`;

// Both listeners sit above the body's content and outlast each new page. Adding the click listener
// before every case would record a click several times.
beforeAll(() => {
  useMainKeys();
  document.addEventListener("click", ({ target }) => void pressed.push((target as Element).id));
});
// Setting the length to 0 empties the same array that the click listener fills.
beforeEach(() => void (pressed.length = 0));

// In the second row the last main button is chosen even though it is disabled, and clicking it has
// no effect. "Adicionar" must not take its place.
it.each([
  [
    "Ctrl+S finishes the window in front from any field",
    `${frame(button("below"))}${frame(`<input>${button("Salvar")}`)}`,
    "s",
    ["Salvar"],
  ],
  [
    "but presses nothing else in the place of a button that is off",
    frame(`<input>${button("Adicionar")}${button("Salvar", "disabled")}`),
    "s",
    [],
  ],
  ["nor the main button of the page", `<main id="content"><input>${button("Salvar")}</main>`, "s", []],
  [
    "Enter in a last field of its own does the same",
    frame(`<input data-enter-action="finish">${button("Salvar")}`),
    "Enter",
    ["Salvar"],
  ],
  [
    "also in an empty text",
    frame(`<textarea data-enter-action="finish"></textarea>${button("Salvar")}`),
    "Enter",
    ["Salvar"],
  ],
  [
    "but goes on in one that has begun",
    frame(`<textarea data-enter-action="finish">Oi</textarea>${button("Salvar")}`),
    "Enter",
    [],
  ],
  ["and does nothing in other fields", frame(`<input>${button("Salvar")}`), "Enter", []],
  [
    "F2 begins something new on a page",
    `<main id="content"><input>${button("Novo")}${button("Salvar")}</main>`,
    "F2",
    ["Novo"],
  ],
  ["and not behind a window", `<main id="content">${button("Novo")}</main>${frame("<input>")}`, "F2", []],
])("%s", async (_name, page, key, expected) => {
  document.body.innerHTML = page;
  const field = [...document.querySelectorAll<HTMLElement>("input, textarea")].at(-1)!;
  field.focus();
  // The event has to bubble, since the handler listens on the window.
  field.dispatchEvent(new KeyboardEvent("keydown", { key, ctrlKey: key === "s", bubbles: true, cancelable: true }));
  // A window's button is clicked in a timeout of its own, after the field has been committed.
  // Waiting also lets the rows that expect nothing catch a late click.
  await new Promise((done) => setTimeout(done, 2));
  expect(pressed).toEqual(expected);
});
