// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { afterEach, describe, expect, it, vi } from "vitest";
import { h, nextTick, ref } from "vue";
import { createPinia, setActivePinia } from "pinia";
import { $showMessage } from "@/core/dialogs";
import { type PageGuard, pageKey, usePage } from "@/core/pages/page";
import { useConfirmStore } from "@/core/stores/confirm";
import TextBox from "../fields/TextBox.vue";
import FForm from "../form/FForm.vue";
import Dialog from "./Dialog.vue";
import { focusFirstField } from "./focus";

/**
 * Kept outside the tests so that the page is removed even after a failed one. A dialog left in the
 * document would be found by the next test's selectors.
 */
let page: ReturnType<typeof mount> | undefined;
afterEach(() => page?.unmount());

/**
 * Mounts a closed dialog beside a button and opens it while the button has the focus, so a focus
 * inside the dialog can only come from its opening.
 */
async function open(content: string) {
  const isOpen = ref(false);
  const onClose = vi.fn();
  page = mount(
    {
      components: { Dialog },
      template: `<button id="opener">Abrir</button><Dialog v-model="isOpen" title="T" @close="onClose">${content}</Dialog>`,
      setup: () => ({ isOpen, onClose }),
    },
    { attachTo: document.body, global: { stubs: { transition: false } } },
  );
  document.getElementById("opener")!.focus();
  isOpen.value = true;
  await vi.waitFor(() => expect(document.querySelector(".f-dialog__content")).toBeTruthy());
  // The content can stand in the document before the focus is set, so a few more ticks pass before
  // a test looks at the active element.
  for (let step = 0; step < 6; step++) await nextTick();
  return { isOpen, onClose };
}
const focused = () => document.activeElement?.id;

describe("focus of an opening dialog", () => {
  it.each([
    ["the first field", `<input id="a"><input id="b">`, "a"],
    [
      "past a read-only, a locked and a skipped one",
      `<input readonly id="a"><input disabled id="b"><input tabindex="-1" id="c"><textarea id="d"></textarea>`,
      "d",
    ],
    ["past a field in a locked frame", `<div class="is-readonly"><input id="a"></div><input id="b">`, "b"],
    ["the one that is marked", `<input id="a"><div data-first-focus><input class="lookup-input" id="b"></div>`, "b"],
    ["one that only guards against autofill", `<input readonly data-guarded id="a">`, "a"],
  ])("goes to %s", async (_name, content, id) => {
    await open(content);
    expect(focused()).toBe(id);
  });

  // The selected part of the value is compared: all of "312,90" for the number, and an empty text
  // for "Café", where the selection starts and ends at the same place.
  it("selects a number, which the next digit replaces, and leaves a text as it is", async () => {
    for (const [content, marked] of [
      [`<div class="f-number"><input id="a" value="312,90"></div>`, "312,90"],
      [`<input id="a" value="Café">`, ""],
    ]) {
      await open(content!);
      const { value, selectionStart, selectionEnd } = document.activeElement as HTMLInputElement;
      expect(value.slice(selectionStart!, selectionEnd!)).toBe(marked);
      // Both rounds use the same id, and the first dialog would still answer the selectors while
      // the second one opens.
      page?.unmount();
    }
  });

  // Calls the function twice on bare elements. With no field in the frame the focus goes to the
  // body element; once a field has been added, the second call must move it on, although the focus
  // is already inside.
  it("finds a field that was not there yet", () => {
    document.body.innerHTML = `<div id="frame"><div id="body" tabindex="-1"></div></div>`;
    const [frame, body] = ["frame", "body"].map((id) => document.getElementById(id)!) as [HTMLElement, HTMLElement];
    focusFirstField(frame, body);
    expect(focused()).toBe("body");
    body.innerHTML = `<input id="a">`;
    focusFirstField(frame, body);
    expect(focused()).toBe("a");
  });

  it("leaves a lookup alone, whose list would open", async () => {
    // Neither the lookup nor the field after it gets the focus; the dialog itself does. A lookup
    // is focused only where the screen marks it, as in the table above.
    await open(`<input class="lookup-input" id="a"><input id="b">`);
    expect(document.activeElement?.classList.contains("f-dialog")).toBe(true);
  });
});

it("closes with Escape, tells its owner once, and is marked as an overlay while it stands", async () => {
  const { isOpen, onClose } = await open(`<input id="a">`);
  expect(document.querySelector("[data-overlay-role=dialog]")).toBeTruthy();
  document.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", code: "Escape" }));
  await vi.waitFor(() => expect(onClose).toHaveBeenCalledTimes(1));
  expect(isOpen.value).toBe(false);
});

it("keeps the size that the user gave it through what is drawn later, and opens at its own size again", async () => {
  const sizes = ref({ isOpen: true, title: "A" });
  page = mount(
    {
      components: { Dialog },
      template: `<Dialog v-model="sizes.isOpen" :title="sizes.title" height="280px" resize-enabled />`,
      setup: () => ({ sizes }),
    },
    { attachTo: document.body, global: { stubs: { transition: false } } },
  );
  await vi.waitFor(() => expect(document.querySelector(".f-dialog__content")).toBeTruthy());
  const frame = document.querySelector<HTMLElement>(".el-dialog")!;
  // The test environment does no layout, so the measured rectangle is faked: 480 by 280 when the
  // pointer goes down, 580 by 330 when it is released, as if the user had dragged the corner.
  const measured = vi.spyOn(frame, "getBoundingClientRect").mockReturnValue(new DOMRect(0, 0, 480, 280));
  frame.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
  measured.mockReturnValue(new DOMRect(0, 0, 580, 330));
  window.dispatchEvent(new PointerEvent("pointerup"));
  // A new title makes the dialog draw again, which must not write the height of 280px from its
  // props over the user's 330px.
  sizes.value.title = "B";
  await nextTick();
  expect([frame.style.width, frame.style.height]).toEqual(["580px", "330px"]);
  // Closing and opening again ends the user's size: the height returns to the prop, and the width
  // is empty because none was given.
  for (const isOpen of [false, true]) {
    sizes.value.isOpen = isOpen;
    await nextTick();
  }
  expect([frame.style.width, frame.style.height]).toEqual(["", "280px"]);
});

it("asks the screen inside before it closes, once, and stays on a no", async () => {
  const isOpen = ref(true);
  // Holds the open questions, one for each call of confirmLeave. A test answers by calling the
  // stored function, so the dialog really waits in between.
  const answers: ((leave: boolean) => void)[] = [];
  const confirmLeave = () => new Promise<boolean>((resolve) => answers.push(resolve));
  const Screen = { setup: () => (usePage()!.guard({ hasChanges: () => true, confirmLeave }), () => h("input")) };
  // The page around ignores the guards it is given, so the question can only come from the dialog
  // that holds the screen.
  const around = { org: "1", guard: () => () => {}, setTitle() {}, close: async () => true };
  const render = () =>
    h(Dialog, { modelValue: isOpen.value, "onUpdate:modelValue": (open: boolean) => (isOpen.value = open) }, () =>
      h(Screen),
    );
  page = mount(
    { render },
    { attachTo: document.body, global: { stubs: { transition: false }, provide: { [pageKey]: around } } },
  );
  await vi.waitFor(() => expect(document.querySelector(".f-dialog__content input")).toBeTruthy());
  const close = () => document.querySelector<HTMLElement>(".el-dialog__headerbtn")!.click();
  // Two clicks must leave one question, so the second may not ask again while the first is open.
  // Taking the answer out empties the list for the next round, in which a yes finally closes the
  // dialog.
  for (const leaves of [false, true]) {
    close();
    close();
    expect(answers).toHaveLength(1);
    answers.pop()!(leaves);
    await flushPromises();
    expect(isOpen.value).toBe(!leaves);
  }
});

it("keeps fields that nobody sees any more out of the checks of the form around", async () => {
  const isOpen = ref(true);
  // Required and left empty, so the form fails as long as the field counts. After closing, the
  // same form has to pass, or a user would be stopped by an error that is nowhere to be seen.
  const field = () => h(TextBox, { caption: "Motivo", validations: [{ required: true }] });
  const form = mount(FForm, {
    slots: { default: () => h(Dialog, { modelValue: isOpen.value }, field) },
    attachTo: document.body,
    global: { stubs: { transition: false } },
  });
  page = form;
  await vi.waitFor(() => expect(document.querySelector(".f-dialog__content input")).toBeTruthy());
  expect(form.vm.validate()).toBe(false);
  isOpen.value = false;
  await nextTick();
  expect(form.vm.validate()).toBe(true);
});

describe("a window in which something was typed", () => {
  const dialog = (props: string, content: string) => ({
    components: { Dialog },
    template: `<Dialog v-model="isOpen" ${props}>${content}</Dialog>`,
    data: () => ({ isOpen: true }),
  });
  /** Whether the cross asks before the window closes, as the browser does before its tab is closed. */
  async function asks(props: string, work: (field: HTMLInputElement) => unknown, content = `<input value="Café">`) {
    // A fresh store starts without a visible question, so one from an earlier case cannot be taken
    // for this one's.
    setActivePinia(createPinia());
    // Collects what the dialog registers with the page around it, which is how the test sees
    // whether the page would be held back too.
    const guards: PageGuard[] = [];
    const guard = (one: PageGuard) => (guards.push(one), () => undefined);
    const around = { org: "1", guard, setTitle() {}, close: async () => true };
    const global = { stubs: { transition: false }, provide: { [pageKey]: around } };
    page = mount(dialog(props, content), { attachTo: document.body, global });
    await vi.waitFor(() => expect(document.querySelector(".f-dialog__content input")).toBeTruthy());
    await work(document.querySelector<HTMLInputElement>(".f-dialog__content input")!);
    // Read before the click, while the dialog is still open and its text is in place.
    const isGuarded = guards.some(({ hasChanges }) => hasChanges());
    document.querySelector<HTMLElement>(".el-dialog__headerbtn")!.click();
    // Some cases expect no question, so there is no event to wait for; a short fixed pause gives a
    // question the time to appear.
    await new Promise((done) => setTimeout(done, 5));
    // Both ways of leaving must agree: the guard reports changes exactly when the cross asks.
    expect(isGuarded).toBe(useConfirmStore().visible);
    return isGuarded;
  }
  // Keeps the order of a browser: beforeinput goes out while the field still has its old text, and
  // input once the new one is in. Assigning the value alone would look like a change made by the
  // screen, which one of the cases below relies on.
  function type(field: HTMLInputElement, text: string) {
    field.dispatchEvent(new InputEvent("beforeinput", { bubbles: true }));
    field.value = text;
    field.dispatchEvent(new InputEvent("input", { bubbles: true }));
  }

  // The field starts as "Café". What counts is the text at the time of closing and who changed it,
  // not that a key was once pressed: typing "Chá" and then "Café" again leaves nothing to lose.
  it.each([
    ["asks before the text is lost", "", (field: HTMLInputElement) => type(field, "Chá"), true],
    ["asks nothing when nobody has typed", "", () => {}, false],
    ["nor when it reads as before", "", (field: HTMLInputElement) => (type(field, "Chá"), type(field, "Café")), false],
    [
      "nor when it was emptied by its screen",
      "",
      (field: HTMLInputElement) => (type(field, "Chá"), (field.value = "")),
      false,
    ],
    [
      "nor after the user was told that it is done",
      "",
      (field: HTMLInputElement) => (type(field, "Chá"), $showMessage({ message: "Enviada", type: "success" })),
      false,
    ],
    [
      "nor where the screen says that nothing is lost",
      `unsaved=""`,
      (field: HTMLInputElement) => type(field, "Chá"),
      false,
    ],
  ])("%s", async (_name, props, work, expected) => {
    expect(await asks(props, work)).toBe(expected);
  });

  it("stays without a question while a button saves it", async () => {
    setActivePinia(createPinia());
    // The busy button inside the dialog is the sign that saving is under way.
    const saving = `<input><button class="f-button" aria-busy="true"></button>`;
    page = mount(dialog("", saving), { attachTo: document.body, global: { stubs: { transition: false } } });
    await vi.waitFor(() => expect(document.querySelector(".f-dialog__content input")).toBeTruthy());
    type(document.querySelector<HTMLInputElement>(".f-dialog__content input")!, "Chá");
    const close = document.querySelector<HTMLElement>(".el-dialog__headerbtn")!;
    close.click();
    await nextTick();
    // The click has no effect at all: no question is shown and the dialog does not ask its owner
    // to close.
    expect([useConfirmStore().visible, page.findComponent(Dialog).emitted("update:modelValue")]).toEqual([
      false,
      undefined,
    ]);
    // With the button gone the typed text counts as unsaved again, so the same click now brings
    // the question.
    document.querySelector("[aria-busy]")!.remove();
    close.click();
    await vi.waitFor(() => expect(useConfirmStore().visible).toBe(true));
  });
});
