/*
 * Builds a CodeMirror editor inside a given element and returns a small handle for changing its
 * text or language and for destroying it. Edits flow out through `onEdit` with the whole text,
 * while new text and grammars flow in as dispatched transactions. The language sits in a
 * compartment, so it can change while text and cursor stay. Colours are CSS variables, which lets
 * the editor follow the page's theme without being rebuilt.
 */
import { javascript } from "@codemirror/lang-javascript";
import { json } from "@codemirror/lang-json";
import { xml } from "@codemirror/lang-xml";
import { HighlightStyle, syntaxHighlighting } from "@codemirror/language";
import { Compartment, EditorState } from "@codemirror/state";
import { EditorView, lineNumbers } from "@codemirror/view";
import { tags } from "@lezer/highlight";
import { minimalSetup } from "codemirror";

/**
 * Keys are in lower case because the lookup lowers the name first: "HTML" finds `html`, which uses
 * the XML grammar.
 */
const grammars: Record<string, () => ReturnType<typeof json>> = { json, xml, html: xml, javascript, js: javascript };

/** Languages without a grammar are highlighted as JSON. */
const highlighter = (language: string) => (grammars[language.toLowerCase()] ?? json)();

const colors = HighlightStyle.define([
  { tag: [tags.string, tags.attributeValue], color: "var(--success)" },
  { tag: [tags.number, tags.bool, tags.null], color: "var(--info)" },
  { tag: [tags.keyword, tags.tagName], color: "var(--accent)" },
  { tag: [tags.propertyName, tags.attributeName], color: "var(--warning)" },
  { tag: tags.comment, color: "var(--text-muted)", fontStyle: "italic" },
]);

const look = EditorView.theme({
  "&": { color: "var(--text)", backgroundColor: "var(--surface)", fontSize: "13px" },
  "&.cm-focused": { outline: "none" },
  ".cm-content": { caretColor: "var(--text)" },
  ".cm-cursor": { borderLeftColor: "var(--text)" },
  ".cm-gutters": {
    color: "var(--text-faint)",
    backgroundColor: "var(--surface-sunken)",
    borderRight: "1px solid var(--line)",
  },
});

interface Options {
  text: string;
  language: string;
  label: string;
  /**
   * Receives the full text after every change of the document, including one made by `setText`.
   */
  onEdit: (text: string) => void;
}

export function createEditor(parent: HTMLElement, { text, language, label, onEdit }: Options) {
  // Belongs to this one editor: `setLanguage` must reconfigure the same compartment that wrapped
  // the first grammar.
  const grammar = new Compartment();
  const view = new EditorView({
    parent,
    state: EditorState.create({
      doc: text,
      extensions: [
        minimalSetup,
        lineNumbers(),
        syntaxHighlighting(colors),
        look,
        grammar.of(highlighter(language)),
        EditorView.contentAttributes.of({ "aria-label": label }),
        EditorView.updateListener.of((update) => update.docChanged && onEdit(update.state.doc.toString())),
      ],
    }),
  });
  return {
    // Replaces the whole document, but only if the text differs. A caller can therefore hand back
    // what `onEdit` just reported without a further change or a loop.
    setText(next: string) {
      const now = view.state.doc.toString();
      if (next !== now) view.dispatch({ changes: { from: 0, to: now.length, insert: next } });
    },
    setLanguage: (next: string) => view.dispatch({ effects: grammar.reconfigure(highlighter(next)) }),
    destroy: () => view.destroy(),
  };
}
