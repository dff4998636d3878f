import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import { type Command, useCommands } from "./commands";

it("a window whose record comes late takes the place of none that was chosen after it", async () => {
  setActivePinia(createPinia());
  let answer!: (props: object) => void;
  const command = (cmd: string, props?: Command<object>["props"]): Command<object> => ({
    cmd,
    text: cmd,
    group: "Tudo",
    component: async () => ({ default: {} }),
    props,
  });
  const slow = command("slow", () => new Promise((resolve) => (answer = resolve)));
  const { choose, open } = useCommands("Nenhuma", [slow, command("quick")], () => ({}));
  const late = choose("slow");
  await choose("quick");
  answer({});
  await late;
  expect(open.value?.cmd).toBe("quick");
  // The second click of a double click, and a later one.
  await choose("quick");
  expect(open.value?.cmd).toBe("quick");
  vi.setSystemTime(Date.now() + 1000);
  await choose("quick");
  expect(open.value).toBeUndefined();
});

it("is one row for both menus, says why it can't be chosen, and does at once what has no window", async () => {
  setActivePinia(createPinia());
  const printed: string[] = [];
  const { items, listItems, choose } = useCommands<{ numero?: string }>(
    "Nenhuma",
    [
      { cmd: "enviar", text: ({ numero }) => `Enviar nota ${numero}`, group: "Saída", run: () => undefined },
      {
        cmd: "imprimir",
        text: "Imprimir",
        icon: "ri-printer-line",
        isOff: ({ numero }) => !numero && "Escolha uma nota",
        run: ({ numero }) => printed.push(numero!),
      },
      { cmd: "aceitar", run: () => printed.push("aceita") },
      { cmd: "cancelar", text: "Cancelar", when: ({ numero }) => !numero },
    ],
    () => ({ numero: "17" }),
  );
  expect(items.value.map(({ text }) => text)).toEqual(["Imprimir", "Saída", "Enviar nota 17"]);
  expect(listItems.value[0]).toEqual({
    command: "imprimir",
    text: "Imprimir",
    iconClass: "ri-printer-line",
    disabled: false,
  });
  await choose("imprimir");
  await choose("aceitar");
  await choose("outra");
  expect(printed).toEqual(["17", "aceita"]);
});
