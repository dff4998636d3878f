import { createPinia, setActivePinia } from "pinia";
import { expect, it } from "vitest";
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
  await choose("quick");
  expect(open.value).toBeUndefined();
});
