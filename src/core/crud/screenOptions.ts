import type { CrudViewMode } from "@/core/stores/app";
import type { MenuOption } from "./host";

const viewModes: [CrudViewMode, string][] = [
  ["overlay", "Sobre a lista"],
  ["modal", "Em uma janela"],
  ["tabs", "Em abas"],
  ["side", "Ao lado da lista"],
];

export const HELP = "help";
const PREFIX = "viewMode:";

export const helpOption: MenuOption = { text: "Ajuda desta tela", iconClass: "ri-question-line", command: HELP };

/** Menu entries for how records are shown on this screen, and for making that the default. */
export const viewOptions = (current: CrudViewMode, hasRoom: boolean): MenuOption[] => [
  { text: "Mostrar registros", header: true },
  ...viewModes.map(([mode, text]) => ({
    text,
    hint: mode === "side" && !hasRoom ? "Vale em janelas mais largas que esta" : undefined,
    checked: mode === current,
    command: PREFIX + mode,
  })),
  { text: "Assim em todas as telas", iconClass: "ri-checkbox-multiple-line", command: `${PREFIX}default` },
];

/** The view mode of a menu command; "default" makes the current mode the user's default. */
export const chosenViewMode = (command: string) =>
  command.startsWith(PREFIX) ? (command.slice(PREFIX.length) as CrudViewMode | "default") : undefined;
