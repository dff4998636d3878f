/** The commands of a screen. Each is a row of a table: its name, when it is offered, and the window that it opens. */
import { type Component, computed, type ComputedRef, shallowRef } from "vue";
import type { MenuOption } from "./crud/host";
import { guestComponent, installed } from "./guests";
import { iconClass } from "./kit/icons";
import type { Guest } from "./module";
import type { OptionsMenuEntry } from "./kit/OptionsMenu.vue";

/** `Subject` holds what the commands need to know of the screen, such as the open or selected records. */
export interface Command<Subject> {
  cmd: string;
  /** Text of the menu entry; missing: the command is in no menu, and a button runs it. */
  text?: string | ((subject: Subject) => string);
  icon?: string;
  /** Heading of the command's group, which commands of several areas may share. Missing: it stands before all groups. */
  group?: string | ((subject: Subject) => string);
  /** Position within its group, smallest first; 100 when missing. */
  order?: number;
  /** Whether the command is offered; missing: always. */
  when?: (subject: Subject) => unknown;
  /** Disables the command; a text says why. */
  isOff?: (subject: Subject) => boolean | string;
  /** Runs a command that has no window. */
  run?: (subject: Subject) => unknown;
  /** The command's window, which `<CommandWindow>` opens: "sucesso" tells the screen that something has changed, "done" closes it as well. */
  component?: Guest["component"];
  /** Further props of the window. Nothing: it does not open, and the user has been told why. */
  props?: (subject: Subject) => object | undefined | Promise<object | undefined>;
}

const title = (text: string): OptionsMenuEntry => ({
  cmd: `_header_${text.toLowerCase().replace(/[^a-z0-9]+/g, "_")}`,
  text,
  header: true,
});

/** Converts the menu entries of the form into those of the list. */
export const forList = (entries: readonly OptionsMenuEntry[]): MenuOption[] =>
  entries.map(({ cmd, icon, ...entry }) => ({ ...entry, command: cmd, iconClass: icon && iconClass(icon) }));

/** The commands that are offered for this subject, grouped in the order of `groups`; other groups come last. */
export function menuOf<Subject>(
  commands: readonly Command<Subject>[],
  subject: Subject,
  first: readonly string[] = [],
): OptionsMenuEntry[] {
  const groupOf = ({ group = "" }: Command<Subject>) => (typeof group === "string" ? group : group(subject));
  const groups = new Set(["", ...first, ...commands.map(groupOf)]);
  return [...groups].flatMap((name) => {
    const shown = commands
      .filter((command) => command.text && groupOf(command) === name && (!command.when || command.when(subject)))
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

/** Commands that other modules add to a screen. */
const foreignCommands = <Subject>(screen: string): Command<Subject>[] =>
  installed.flatMap((module) => module.commands?.[screen] ?? []) as Command<Subject>[];

/** Within this time, a second choice is the rest of a double click. */
const DOUBLE_CLICK = 500;

interface Open {
  cmd: string;
  since: number;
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
  /** Runs the command or opens its window; a later choice closes the window. If props load slowly, the last choice wins. */
  async function choose(cmd: string, more?: object): Promise<void> {
    const command = commands.find((one) => one.cmd === cmd);
    if (open.value?.cmd === cmd) return Date.now() - open.value.since < DOUBLE_CLICK ? undefined : close();
    if (!command?.component) return void (await command?.run?.(subject()));
    const choice = ++choices;
    const props = command.props ? await command.props(subject()) : {};
    if (props && choice === choices)
      open.value = {
        cmd,
        since: Date.now(),
        view: guestComponent(command as Pick<Guest, "component">),
        props: { ...props, ...more },
      };
  }
  const close = () => void (open.value = undefined);
  /** Which windows are open, under names for the template: `flags({ mostraImportaXML: "importaXml" })`. */
  const flags = <Name extends string>(names: Record<Name, string>) =>
    Object.fromEntries(
      Object.entries<string>(names).map(([name, cmd]) => [name, computed(() => open.value?.cmd === cmd)]),
    ) as Record<Name, ComputedRef<boolean>>;

  return { items, listItems, open, choose, close, flags };
}

export type Commands = ReturnType<typeof useCommands>;
