/**
 * Holds the list of colour themes and puts one of them on the page. Names from outside pass
 * through normalizeThemeName, so an unknown one becomes the default theme. applyTheme keeps the
 * result in `current`, and draw turns that into classes on the root element and the browser's
 * theme colour. applySavedTheme takes the same path with the name from local storage, while
 * counterpart only works out a name and changes nothing.
 */
export interface Theme {
  name: string;
  text: string;
  group: "Claros" | "Escuros" | "Do aparelho";
  dark: boolean | "system";
  /** CSS class with the theme's own colours (theme.css). */
  swatchClass: string;
}

/**
 * The name decides the rest: "azul-claro" and "azul-escuro" both give the class theme-azul, and
 * only the second ends with "escuro" and is dark. A new name must keep this pattern.
 */
const theme = (name: string, text: string, group: Theme["group"]): Theme => ({
  name,
  text,
  group,
  // index.html uses the same rule before the first drawing.
  dark: group === "Do aparelho" ? "system" : name.endsWith("escuro"),
  swatchClass: `theme-${name.split("-")[0]}`,
});

export const DEFAULT_THEME = "automatico";

export const themes: readonly Theme[] = [
  theme(DEFAULT_THEME, "Automático (claro ou escuro, como no aparelho)", "Do aparelho"),
  theme("claro", "Claro", "Claros"),
  theme("azul-claro", "Azul", "Claros"),
  theme("ameixa-claro", "Ameixa", "Claros"),
  theme("grafite-claro", "Claro com menu escuro", "Claros"),
  theme("contraste-claro", "Alto contraste", "Claros"),
  theme("escuro", "Escuro", "Escuros"),
  theme("azul-escuro", "Azul escuro", "Escuros"),
  theme("ameixa-escuro", "Ameixa escuro", "Escuros"),
  theme("contraste-escuro", "Alto contraste escuro", "Escuros"),
];

const STORAGE_KEY = "dx-theme";
const PAGE_COLOR = { light: "#f3f5f7", dark: "#10161d" };

export const normalizeThemeName = (name: unknown): string =>
  themes.some((entry) => entry.name === name) ? (name as string) : DEFAULT_THEME;

const systemDark = () => globalThis.matchMedia?.("(prefers-color-scheme: dark)");

export const isDark = ({ dark }: Pick<Theme, "dark">): boolean =>
  dark === "system" ? (systemDark()?.matches ?? false) : dark;

/**
 * Empty until the first applyTheme, which also tells that the listener for the system setting is
 * not yet registered. draw needs a name from `themes` here.
 */
let current = "";

function draw() {
  const chosen = themes.find(({ name }) => name === current)!;
  const root = document.documentElement;
  const dark = isDark(chosen);
  // The classes of all themes go first, or the colours of the previous one would stay beside the
  // new ones.
  root.classList.remove(...themes.map(({ swatchClass }) => swatchClass));
  root.classList.add(chosen.swatchClass);
  root.classList.toggle("dark", dark);
  document
    .querySelector('meta[name="theme-color"]')
    ?.setAttribute("content", dark ? PAGE_COLOR.dark : PAGE_COLOR.light);
}

/** Applies a theme to the whole page. */
export function applyTheme(name: string, { persistLocalTheme = true } = {}): void {
  if (!name) return;
  if (!current) systemDark()?.addEventListener("change", draw);
  current = normalizeThemeName(name);
  draw();
  if (!persistLocalTheme) return;
  try {
    localStorage.setItem(STORAGE_KEY, current);
  } catch (error) {
    console.warn("Tema não guardado neste aparelho:", error);
  }
}

/** Applies the theme last used on this device. */
export function applySavedTheme(): void {
  let saved: string | null = null;
  try {
    saved = localStorage.getItem(STORAGE_KEY);
  } catch {
    // Storage is not available: the default theme is used.
  }
  // Not stored, so a device without a choice of its own keeps following the default.
  applyTheme(saved || DEFAULT_THEME, { persistLocalTheme: false });
}

/** The light or dark counterpart of a theme, for the quick switch. */
export function counterpart(name?: string): { name: string; isDark: boolean } {
  const { name: now, dark } = themes.find((entry) => entry.name === normalizeThemeName(name))!;
  const toDark = !isDark({ dark });
  const [, palette = ""] = /^(\w+)-/.exec(now) ?? [];
  const wanted = [palette, toDark ? "escuro" : "claro"].filter(Boolean).join("-");
  // Not every palette has both sides: "grafite-claro" asks for "grafite-escuro", which is not in
  // the list, and gets "escuro".
  return { name: themes.some((entry) => entry.name === wanted) ? wanted : toDark ? "escuro" : "claro", isDark: toDark };
}
