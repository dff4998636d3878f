/** The page-builder behind the visual e-mail editor; loaded when somebody opens one. */
import grapesjs, { type Component, type Editor } from "grapesjs";
import portuguese from "grapesjs/locale/pt.mjs";
import newsletterPreset from "grapesjs-preset-newsletter";
import "grapesjs/dist/css/grapes.min.css";
import fontRegular from "@fontsource-variable/inter/files/inter-latin-wght-normal.woff2?url";
import { campaignTemplateVariables } from "../shared/constants";
import { cleanMail } from "../shared/mailHtml";
import { blockLabels, buttonTitles } from "./emailEditorWords";

export type { Editor };

/** The preset's package wraps its default export twice. */
const newsletter = (newsletterPreset as unknown as { default?: typeof newsletterPreset }).default ?? newsletterPreset;

const variableBlock = ({ label, value }: { label: string; value: string }) => ({
  id: `var-${value}`,
  label,
  category: "Variáveis",
  content: `<span data-variable="${value}">${value}</span>`,
});

const devices = [
  { id: "desktop", name: "Desktop", width: "" },
  { id: "mobilePortrait", name: "Mobile portrait", width: "375px" },
];

export function createEmailEditor(container: HTMLElement): Editor {
  const editor = grapesjs.init({
    container,
    height: "650px",
    width: "100%",
    fromElement: false,
    storageManager: false,
    telemetry: false,
    cssIcons: "",
    deviceManager: { devices },
    parser: { optionsHtml: { preParser: cleanMail } },
    i18n: {
      locale: "pt",
      detectLocale: false,
      messages: { pt: { ...portuguese, canvas: { frameTitle: "Texto do e-mail" } } },
    },
    panels: { defaults: [] },
    canvas: {
      frameStyle: `@font-face { font-family: "Inter"; font-weight: 400 700; src: url("${fontRegular}") format("woff2"); } body { background: #fff; }`,
    },
    plugins: [
      (instance) =>
        newsletter(instance, {
          modalTitleImport: "Importar código do e-mail",
          modalTitleExport: "Código do e-mail",
          modalBtnImport: "Importar",
          importPlaceholder: '<table class="table"><tr><td class="cell">Olá!</td></tr></table>',
        }),
    ],
  });
  for (const variable of campaignTemplateVariables) editor.Blocks.add(`var-${variable.value}`, variableBlock(variable));
  return editor;
}

/** Sets the loaded editor up: in Portuguese, and only with the tools that an e-mail needs. */
export function settle(editor: Editor, askLink: () => void): void {
  for (const block of editor.Blocks.getAll().models) {
    const label = blockLabels[String(block.getId())];
    if (label) block.set("label", label);
  }
  for (const panel of editor.Panels.getPanels().models) {
    for (const button of panel.buttons?.models ?? []) {
      const title = buttonTitles[String(button.id)];
      if (title) button.set("attributes", { ...(button.get("attributes") as object), title });
    }
  }
  editor.RichTextEditor.remove("link");
  editor.RichTextEditor.add("link", {
    icon: '<i class="ri-link"></i>',
    attributes: { title: "Link" },
    result: askLink,
  });
  for (const name of ["preview", "fullscreen"]) editor.Panels.removeButton("options", name);
  // The editor is set up for desktop and phone only.
  editor.Panels.removeButton("devices-c", "set-device-tablet");
  const blocks = editor.Panels.getButton("views", "open-blocks");
  if (blocks && !blocks.get("active")) blocks.set("active", true);
}

/** The address already on a text, with the part that holds it and how many letters of that part stand before it. */
export interface LinkTarget {
  component: Component;
  text: string;
  before: number;
  address: string;
}

const elementOf = (component: Component) => component.view?.el as HTMLElement | undefined;

/** Where a text stands that comes after so many letters of the element: the same word may stand there before. */
function placeOf(element: HTMLElement, text: string, before: number): { node: Text; at: number } | undefined {
  const walker = element.ownerDocument.createTreeWalker(element, 4);
  let passed = 0;
  for (let node = walker.nextNode() as Text | null; node; node = walker.nextNode() as Text | null) {
    const at = node.data.indexOf(text, Math.max(0, before - passed));
    if (at >= 0) return { node, at };
    passed += node.length;
  }
  return undefined;
}

function lettersBefore(element: HTMLElement, selection: Selection): number {
  const [selected, before] = [selection.getRangeAt(0), element.ownerDocument.createRange()];
  before.selectNodeContents(element);
  before.setEnd(selected.startContainer, selected.startOffset);
  return before.toString().length;
}

/** What is selected in the text, or nothing. */
export function selectedText(editor: Editor): LinkTarget | undefined {
  const component = editor.getEditing() ?? editor.getSelected();
  const element = component && elementOf(component);
  const selection = element?.ownerDocument.getSelection();
  const text = selection?.toString().trim();
  if (!component || !element || !selection || !text) return undefined;
  const before = lettersBefore(element, selection);
  const address = placeOf(element, text, before)?.node.parentElement?.closest("a")?.getAttribute("href") ?? "";
  return { component, text, before, address: address === "#" ? "" : address };
}

/** Puts the address on the text; without one the text stays and the link goes. False: the text spans several parts. */
export function setLink({ component, text, before }: LinkTarget, address: string): boolean {
  const element = elementOf(component)?.cloneNode(true) as HTMLElement | undefined;
  const place = element && placeOf(element, text, before);
  if (!place) return false;
  const { node, at } = place;
  const known = node.parentElement?.closest("a");
  if (known && element.contains(known)) {
    if (address) known.setAttribute("href", address);
    else known.replaceWith(...known.childNodes);
  } else if (address) {
    const link = element.ownerDocument.createElement("a");
    link.setAttribute("href", address);
    // Blue can't be read on every ground.
    link.style.color = "inherit";
    const linked = node.splitText(at);
    linked.splitText(text.length);
    linked.replaceWith(link);
    link.append(linked);
  }
  component.components(element.innerHTML);
  return true;
}

/** HTML without what could run or load something; the text of its styles apart. */
function splitHtml(text: string): { html: string; css: string } {
  const page = new DOMParser().parseFromString(text, "text/html");
  const css = [...page.querySelectorAll("style")].map(({ textContent }) => textContent ?? "").join("\n");
  for (const element of page.querySelectorAll("style, script, link")) element.remove();
  return { html: page.body?.innerHTML ?? text, css };
}

export function loadHtml(editor: Editor, text: string): void {
  const { html, css } = splitHtml(text);
  editor.Components.clear();
  editor.Css.clear();
  editor.setComponents(html);
  if (css.trim()) editor.setStyle(css);
}

/** The e-mail with its styles at each element: mail programs drop style sheets. */
export const contentOf = (editor: Editor): string =>
  String(editor.runCommand("gjs-get-inlined-html") ?? "")
    // Older mail programs understand only hexadecimal colours.
    .replace(
      /\brgb\((\d+), (\d+), (\d+)\)/g,
      (_, ...parts: string[]) =>
        `#${parts
          .slice(0, 3)
          .map((part) => Number(part).toString(16).padStart(2, "0"))
          .join("")}`,
    )
    .replaceAll(' bgcolor="initial"', "");

/** Words that are being typed belong to no block until the typing ends. */
export async function endTyping(editor: Editor): Promise<void> {
  await (editor.getEditing()?.view as { disableEditing?: () => Promise<void> } | undefined)?.disableEditing?.();
}

/** Puts a variable where the cursor is, else behind the selected part's text. */
export function insertToken(editor: Editor, token: string): void {
  const view = editor.getEditing()?.view?.el as HTMLElement | undefined;
  const page = view?.ownerDocument;
  const selection = page?.getSelection();
  if (
    page &&
    selection?.rangeCount &&
    page.activeElement instanceof (page.defaultView as unknown as typeof globalThis).HTMLElement &&
    page.activeElement.isContentEditable
  ) {
    const range = selection.getRangeAt(0);
    range.deleteContents();
    const text = page.createTextNode(token);
    range.insertNode(text);
    range.setStartAfter(text);
    range.collapse(true);
    selection.removeAllRanges();
    selection.addRange(range);
    return;
  }
  (editor.getSelected() as Component | undefined)?.append(token);
}
