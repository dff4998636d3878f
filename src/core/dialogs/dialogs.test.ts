// @vitest-environment happy-dom
import { createPinia } from "pinia";
import { beforeEach, describe, expect, it } from "vitest";
import { createApp } from "vue";
import { useAlertStore } from "@/core/stores/alert";
import { useConfirmStore } from "@/core/stores/confirm";
import { useNoticeStore } from "@/core/stores/notice";
import { $alert, $confirm, $showMessage, dialogPlugin } from ".";
import { agrees } from "./agrees";
import { copyText } from "./copyText";
import { loadOrTell } from "./loadOrTell";

// Each test gets stores of its own. Installing the plugin creates them in this Pinia, which the
// dialog functions then find without a component around them.
beforeEach(() => {
  const pinia = createPinia();
  createApp({}).use(pinia).use(dialogPlugin, { pinia });
});

describe("question", () => {
  it.each([
    ["title in the options", () => $confirm("?", { title: "T" }), "T"],
    ["title in its place", () => $confirm("?", "A"), "A"],
    ["both: the options win", () => $confirm("?", "A", { title: "B" }), "B"],
  ])("%s", (_, ask, title) => {
    // Nobody answers here; the catch only keeps a canceled question from becoming an unhandled
    // rejection.
    void ask().catch(() => undefined);
    expect(useConfirmStore()).toMatchObject({
      title,
      message: "?",
      confirmButtonText: "Sim",
      cancelButtonText: "Não",
      messageType: "question",
    });
  });

  // The store holds one question at a time, so the caller of the first must hear "cancel" or it
  // would wait forever.
  it("answers once, and a second question cancels the first", async () => {
    const first = $confirm("1");
    const second = $confirm("2", { type: "unknown" as never });
    await expect(first).rejects.toBe("cancel");
    useConfirmStore().settle("extra");
    // The promise is already resolved with "extra", so a late "cancel" changes nothing.
    useConfirmStore().settle("cancel");
    await expect(second).resolves.toBe("extra");
  });

  // "extra" also resolves the question, so `agrees` has to compare the answer with "confirm"; a
  // mere check for success would take the second button for a yes. "cancel" arrives as a rejection
  // and becomes false.
  it.each([
    ["confirm", true],
    ["extra", false],
    ["cancel", false],
  ] as const)("%s: agreed is %s", async (answer, isAgreed) => {
    const agreed = agrees($confirm("?"));
    useConfirmStore().settle(answer);
    expect(await agreed).toBe(isAgreed);
  });
});

it("says how to copy by hand where the browser has no clipboard for the page", async () => {
  // The property is put back in `finally`, even when copying fails, since `navigator` outlives
  // this test. It must stay configurable for the second definition to be allowed.
  const { clipboard } = navigator;
  Object.defineProperty(navigator, "clipboard", { value: undefined, configurable: true });
  await copyText("34191", { message: "Copiado" }).finally(() =>
    Object.defineProperty(navigator, "clipboard", { value: clipboard, configurable: true }),
  );
  expect(useNoticeStore().notices.at(-1)).toMatchObject({
    type: "warning",
    message: expect.stringContaining("Ctrl+C"),
  });
});

describe("message box", () => {
  // The title is taken from "Estoque baixo" because it is a short first line with an empty line
  // after it and no closing punctuation. In the last case the list joined by a bar, "a|b", is the
  // whole message, so the sentence becomes empty and the two entries remain as the list.
  it.each([
    ["plain", { message: "Salvo" }, { message: "Salvo", title: "", messageType: "info" }],
    ["unknown type", { message: "x", type: "question" as never }, { messageType: "info" }],
    [
      "brings its title along",
      { message: "Estoque baixo\n\nFaltam 3 itens." },
      { title: "Estoque baixo", message: "Faltam 3 itens." },
    ],
    [
      "the caller's title leaves the message alone",
      { title: "T", message: "a\n\nb" },
      { title: "T", message: "a\n\nb" },
    ],
    ["error record", { message: "a|b", messageList: ["a", { Message: "b" }] }, { message: "", messages: ["a", "b"] }],
  ])("%s", (_, options, expected) => {
    void useAlertStore().show(options);
    expect(useAlertStore()).toMatchObject({ okButtonText: "OK", ...expected });
  });

  // The action reads `visible` at the moment it runs. It must find false, so that whatever it
  // opens is not covered or closed by the box it came from.
  it("resolves when it is closed; its second button closes it before it acts", async () => {
    const closed = $alert({ text: "x" });
    useAlertStore().close();
    await closed;
    let wasOpen: boolean | undefined;
    const acted = useAlertStore().show({
      message: "x",
      action: { text: "Abrir", onClick: () => (wasOpen = useAlertStore().visible) },
    });
    useAlertStore().runAction();
    await acted;
    expect(wasOpen).toBe(false);
  });
});

it("short notices take both argument forms, and an empty message", () => {
  $showMessage({ title: "Pronto", type: "success", message: "" });
  $showMessage("Falhou", "Erro", "error");
  expect(useNoticeStore().notices).toMatchObject([
    { title: "Pronto", message: "", type: "success" },
    { title: "Erro", message: "Falhou", type: "error" },
  ]);
});

// A single entry stays in the sentence and its list is emptied. Two entries joined by a line
// break, "sem CEP\nsem IE", are cut from the end of the sentence, which leaves "Não enviada:"
// above the list.
it("says nothing twice that stands in the sentence and in the list", () => {
  $showMessage({ message: "Não enviada: falta o NCM", messageList: ["falta o NCM"] });
  $showMessage({ message: "Não enviada: sem CEP\nsem IE", messageList: ["sem CEP", "sem IE"] });
  expect(useNoticeStore().notices.slice(-2)).toMatchObject([
    { message: "Não enviada: falta o NCM", messages: [] },
    { message: "Não enviada:", messages: ["sem CEP", "sem IE"] },
  ]);
});

// The second "Salvo" removes the first and goes to the end, so the session message, sent between
// them, now comes first.
it("a notice that comes again takes the place of the first, and the end of a session is told in plain words", () => {
  for (const message of ["Salvo", "Invalid Token", "Salvo"]) $showMessage({ message });
  expect(useNoticeStore().notices.map(({ message }) => message)).toEqual([
    expect.stringMatching(/^Sua sessão expirou/),
    "Salvo",
  ]);
});

it("what could not be loaded is told, and comes when the user asks again", async () => {
  const places = ["PADRAO", "LOJA"];
  // The rejection exists before anybody handles it. That works because outside a component
  // `whenShown` gives nothing to wait for, so `loadOrTell` takes this promise in the same tick.
  const answers = [Promise.reject(new Error("Sem conexão")), Promise.resolve(places)];
  let found: string[] = [];
  await loadOrTell(
    "locais de estoque",
    () => answers.shift()!,
    (given) => (found = given),
  );
  const [notice] = useNoticeStore().notices;
  expect([found, notice]).toMatchObject([
    [],
    { type: "error", title: "Não carregado: locais de estoque", message: "Sem conexão" },
  ]);
  // The notice's action repeats the same load with the same `take`: the second `shift` yields the
  // places, and `found` is filled without a new call from here.
  await notice!.action!.run();
  expect(found).toEqual(places);
});
