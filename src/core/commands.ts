/** What can be done on a screen. Each command is a row: its name, when it is there, and the window that it opens. */
import { type Component, computed, type ComputedRef, shallowRef } from "vue";
import type { MenuOption } from "./crud/host";
import { guestComponent, installed } from "./guests";
import { iconClass } from "./kit/icons";
import type { Guest } from "./module";
import type { OptionsMenuEntry } from "./kit/OptionsMenu.vue";

/** `Subject` is what the screen says of the records that its commands are about. */
export interface Command<Subject> {
  cmd: string;
  /** Missing: it stands in no menu; a button of the screen asks for it. */
  text?: string | ((subject: Subject) => string);
  icon?: string;
  /** The heading under which it stands; those of other areas join the one of the same name. Missing: before all of them. */
  group?: string;
  /** Smaller first within its group; 100 when missing. */
  order?: number;
  /** Missing: always there. */
  when?: (subject: Subject) => unknown;
  /** The command is there, but can't be chosen now; a text says why. */
  isOff?: (subject: Subject) => boolean | string;
  /** What it does at once, where it has no window. */
  run?: (subject: Subject) => unknown;
  /** The command's window, which `<CommandWindow>` opens: "sucesso" tells the screen that something has changed, "done" closes it as well. */
  component?: Guest["component"];
  /** What else the window needs. Nothing: it does not open, and the user knows why. */
  props?: (subject: Subject) => object | undefined | Promise<object | undefined>;
}

const title = (text: string): OptionsMenuEntry => ({
  cmd: `_header_${text.toLowerCase().replace(/[^a-z0-9]+/g, "_")}`,
  text,
  header: true,
});

/** The form's menu entries for the menu of the list. */
export const forList = (entries: readonly OptionsMenuEntry[]): MenuOption[] =>
  entries.map(({ cmd, icon, ...entry }) => ({ ...entry, command: cmd, iconClass: icon && iconClass(icon) }));

/** The rows that are there for this subject, under the headings of these groups; others come last. */
export function menuOf<Subject>(
  commands: readonly Command<Subject>[],
  subject: Subject,
  first: readonly string[] = [],
): OptionsMenuEntry[] {
  const groups = new Set(["", ...first, ...commands.map(({ group = "" }) => group)]);
  return [...groups].flatMap((name) => {
    const shown = commands
      .filter(({ text, group = "", when }) => text && group === name && (!when || when(subject)))
      .sort((one, other) => (one.order ?? 100) - (other.order ?? 100))
      .map((command) => entryOf(command, subject));
    return name && shown.length ? [title(name), ...shown] : shown;
  });
}

function entryOf<Subject>({ cmd, text = "", icon, isOff }: Command<Subject>, subject: Subject): OptionsMenuEntry {
  const off = isOff?.(subject);
  return {
    cmd,
    text: typeof text === "string" ? text : text(subject),
    icon,
    ...(isOff && { disabled: Boolean(off) }),
    ...(typeof off === "string" && off && { hint: off }),
  };
}

/** What other modules hang into a screen. */
const foreignCommands = <Subject>(screen: string): Command<Subject>[] =>
  installed.flatMap((module) => module.commands?.[screen] ?? []) as Command<Subject>[];

interface Open {
  cmd: string;
  view: Component;
  props: object;
}

/** The commands of a screen, with those that other modules hang into it, for the menus of its list and its form. */
export function useCommands<Subject>(
  screen: string,
  own: readonly Command<Subject>[],
  subject: () => Subject,
  groups?: readonly string[],
) {
  const commands = [...own, ...foreignCommands<Subject>(screen)];
  const open = shallowRef<Open>();
  const items = computed(() => menuOf(commands, subject(), groups));
  const listItems = computed(() => forList(items.value));

  let choices = 0;
  /** Does what the command says: opens its window, or closes it when it is chosen again. On a slow line the last choice counts. */
  async function choose(cmd: string, more?: object): Promise<void> {
    const command = commands.find((one) => one.cmd === cmd);
    if (open.value && open.value.cmd === cmd) return close();
    if (!command?.component) return void (await command?.run?.(subject()));
    const choice = ++choices;
    const props = command.props ? await command.props(subject()) : {};
    if (props && choice === choices)
      open.value = { cmd, view: guestComponent(command as Pick<Guest, "component">), props: { ...props, ...more } };
  }
  const close = () => void (open.value = undefined);
  /** Which windows are open, by the names under which others ask for that: `flags({ mostraImportaXML: "importaXml" })`. */
  const flags = <Name extends string>(names: Record<Name, string>) =>
    Object.fromEntries(
      Object.entries<string>(names).map(([name, cmd]) => [name, computed(() => open.value?.cmd === cmd)]),
    ) as Record<Name, ComputedRef<boolean>>;

  return { items, listItems, open, choose, close, flags };
}

export type Commands = ReturnType<typeof useCommands>;
