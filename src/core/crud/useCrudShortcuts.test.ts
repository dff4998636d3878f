// @vitest-environment happy-dom
import { mount } from "@vue/test-utils";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { ref } from "vue";
import { CellField } from "../kit/grid/cellField";
import { useCrudShortcuts } from "./useCrudShortcuts";

/**
 * Stands for the screen's own F2 on an open record, passed in as `detailKeys`.
 */
const receive = vi.fn();
/**
 * There is deliberately no action for Ctrl+P, which serves as the key that this screen lacks.
 */
const actions = { save: vi.fn(), cancel: vi.fn(), new: vi.fn(), open: vi.fn(), delete: vi.fn(), options: vi.fn() };
const tab = ref(0);
const active = ref(true);
let screen: ReturnType<typeof mount>;

beforeEach(() => {
  vi.clearAllMocks();
  tab.value = 0;
  active.value = true;
  document.body.innerHTML = "";
  const container = ref<HTMLElement | null>(null);
  // The nested list is marked by its class and the part beside it by `data-crud-screen`; the tests
  // expect different treatment of keys from the two.
  const template =
    `<div ref="container" data-crud-screen><input id="field"><span data-enter-action="consulta"><input id="lookup"></span>` +
    `<div data-overlay-role="menu"><input id="own-menu"></div><div class="crud-screen"><input id="nested"></div><div data-crud-screen><input id="beside"></div></div>`;
  // Attached to the document, since `press` looks up its targets there by id.
  screen = mount(
    {
      template,
      setup() {
        useCrudShortcuts({
          isActive: active,
          containerRef: container,
          currentTab: tab,
          isDetailModalOpen: false,
          actions,
          detailKeys: { F2: receive },
        });
        return { container };
      },
    },
    { attachTo: document.body },
  );
  // The dialog and the notice lie outside the screen's element, unlike the menu in the template.
  document.body.insertAdjacentHTML("beforeend", `<div data-overlay-role="dialog"><input id="foreign"></div>`);
  document.body.insertAdjacentHTML("beforeend", `<div data-overlay-role="toast"><button id="toast"></button></div>`);
});
// A screen left mounted would answer the next test's keys as well, through the same shared mocks.
afterEach(() => screen.unmount());

/**
 * The event must be cancelable, or `defaultPrevented` would stay false whatever the handler does.
 */
function press(key: string, target = "field", modifiers: KeyboardEventInit = {}) {
  const event = new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true, ...modifiers });
  document.getElementById(target)!.dispatchEvent(event);
  return event;
}
/**
 * Gives the names in the order of `actions`, not in the order of the calls.
 */
const called = () => Object.keys(actions).filter((name) => actions[name as keyof typeof actions].mock.calls.length > 0);

describe("useCrudShortcuts", () => {
  it.each([
    ["Ctrl+S on the list is the browser's", 0, "s", { ctrlKey: true }, [], false],
    ["Ctrl+S saves the record", 1, "s", { ctrlKey: true }, ["save"], true],
    ["also with the other letter case", 1, "S", { ctrlKey: true }, ["save"], true],
    ["Escape on the list does nothing", 0, "Escape", {}, [], false],
    ["Escape leaves the record", 1, "Escape", {}, ["cancel"], true],
    ["F2 starts a record", 0, "F2", {}, ["new"], true],
    ["F4 opens the selected record", 0, "F4", {}, ["open"], true],
    ["F4 saves the open record", 1, "F4", {}, ["save"], true],
    ["a modifier makes another key of it", 0, "F2", { shiftKey: true }, [], false],
    ["an action that the screen lacks leaves the key alone", 0, "p", { ctrlKey: true }, [], false],
    ["letters are text", 1, "a", {}, [], false],
  ])("%s", (_, currentTab, key, modifiers, expected, prevented) => {
    // Tab 0 is the list and tab 1 the open record, which decides between "open" and "save" for F4.
    tab.value = currentTab;
    const event = press(key, "field", modifiers);
    expect(called()).toEqual(expected);
    expect(event.defaultPrevented).toBe(prevented);
  });

  it.each([
    ["another dialog", "foreign", []],
    ["a notice", "toast", ["save"]],
    ["a menu of the screen itself", "own-menu", ["save"]],
    ["a nested list", "nested", ["save"]],
  ])("counts a key from %s rightly", (_, target, expected) => {
    tab.value = 1;
    press("s", target, { ctrlKey: true });
    expect(called()).toEqual(expected);
  });

  // Ctrl+S from the nested list saves the whole record, but F2 there must not start a record in
  // the outer one.
  it("leaves the commands of a nested list to it, and takes them from every other part of the page", () => {
    press("F2", "nested");
    expect(called()).toEqual([]);
    press("F9", "beside");
    expect(called()).toEqual(["options"]);
  });

  // Both elements lie outside the screen; only the input keeps Escape for itself, while the button
  // lets it through.
  it("leaves Escape to a field elsewhere on the page, such as the search of the menu", () => {
    tab.value = 1;
    document.body.insertAdjacentHTML("beforeend", `<input id="menu"><button id="nowhere"></button>`);
    press("Escape", "menu");
    expect(called()).toEqual([]);
    press("Escape", "nowhere");
    expect(called()).toEqual(["cancel"]);
  });

  // The overlay is added last because it stays in the page and would by itself explain why the
  // earlier presses did nothing.
  it("leaves Escape to a question over the record and to an open lookup", () => {
    tab.value = 1;
    press("Escape", "lookup");
    document.body.insertAdjacentHTML("beforeend", `<input id="list" role="combobox" aria-expanded="true">`);
    press("Escape", "list");
    document.body.insertAdjacentHTML("beforeend", `<div class="el-overlay"></div>`);
    press("Escape");
    expect(called()).toEqual([]);
  });

  // F2 is ignored while the overlay is fully open and works once it has the fading class; Escape
  // is held back in both phases.
  it("takes a key that is pressed while a window over the record still fades, but for Escape", () => {
    tab.value = 1;
    document.body.insertAdjacentHTML("beforeend", `<div class="el-overlay"></div>`);
    press("F2");
    document.querySelector(".el-overlay")!.classList.add("dialog-fade-leave-active");
    press("Escape");
    expect([called(), receive.mock.calls.length]).toEqual([[], 0]);
    press("F2");
    expect(receive).toHaveBeenCalledOnce();
  });

  // The first Escape only puts the cell back from "77" to "30"; with nothing left to undo, the
  // second one reaches the screen.
  it("leaves the record only at the second Escape after typing into a list's cell", () => {
    tab.value = 1;
    const info = { data: {}, value: "30", text: "30", rowIndex: 0, column: { name: "dias" } };
    const cell = new CellField(info, vi.fn());
    cell.show(info);
    cell.input.id = "cell";
    document.querySelector("[data-crud-screen]")!.append(cell.input);
    cell.input.value = "77";
    cell.input.dispatchEvent(new Event("input"));
    press("Escape", "cell");
    expect([cell.input.value, called()]).toEqual(["30", []]);
    press("Escape", "cell");
    expect(called()).toEqual(["cancel"]);
  });

  // The screen is made active again before it is unmounted, so only the unmounting can account for
  // the second silence.
  it("sleeps while the screen does", () => {
    active.value = false;
    press("F2");
    active.value = true;
    screen.unmount();
    document.body.insertAdjacentHTML("beforeend", `<input id="other">`);
    press("F2", "other");
    expect(called()).toEqual([]);
  });
});

// On the list F2 calls the `new` action; with a record open the same key goes to `detailKeys`
// instead.
it("gives the keys of an open record to the screen that wants them", () => {
  press("F2");
  tab.value = 1;
  press("F2");
  expect([actions.new.mock.calls.length, receive.mock.calls.length]).toEqual([1, 1]);
});
