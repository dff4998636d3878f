/*
 * Wraps a Tiptap editor and returns the few functions through which its owner drives it. HTML
 * enters through the options or setHtml and leaves through onEdit, with an empty document read as
 * "". Each transaction also reports the formatting at the cursor through onMarks. Commands run as
 * one chain that focuses the text first, so a click on a toolbar button returns the user to the
 * text.
 */
import StarterKit from "@tiptap/starter-kit";
import { Editor } from "@tiptap/vue-3";

export type Command =
  "undo" | "redo" | "bold" | "italic" | "underline" | "strike" | "bulletList" | "orderedList" | "blockquote" | "clear";

/** Level of a heading; 0 is a paragraph. */
export type Level = 0 | 1 | 2 | 3;

/** Formatting at the cursor, which the toolbar shows. */
export interface Marks {
  active: Command[];
  level: Level;
  /**
   * Address of the link at the cursor, or "" when there is none.
   */
  link: string;
  canUndo: boolean;
  canRedo: boolean;
}

interface Options {
  html: string;
  label: Record<string, string>;
  editable: boolean;
  onEdit: (html: string) => void;
  onMarks: (marks: Marks) => void;
  onFocus: (event: FocusEvent) => void;
  onBlur: (event: FocusEvent) => void;
}

/**
 * The commands that can be on or off at the cursor. Their names are also passed to isActive, so
 * they must equal Tiptap's own names.
 */
const toggles = ["bold", "italic", "underline", "strike", "bulletList", "orderedList", "blockquote"] as const;

export function createEditor(element: HTMLElement, options: Options) {
  // Tiptap writes an empty document as an empty paragraph, which an owner would take for content.
  const read = () => (editor.isEmpty ? "" : editor.getHTML());
  const editor = new Editor({
    element,
    content: options.html,
    editable: options.editable,
    injectCSS: false,
    extensions: [
      StarterKit.configure({
        code: false,
        codeBlock: false,
        heading: { levels: [1, 2, 3] },
        link: { openOnClick: false, HTMLAttributes: { target: null, rel: null } },
        trailingNode: false,
      }),
    ],
    editorProps: {
      attributes: { role: "textbox", "aria-multiline": "true", class: "html-editor__text", ...options.label },
    },
    onUpdate: () => options.onEdit(read()),
    onTransaction: () => options.onMarks(marks()),
    onFocus: ({ event }) => options.onFocus(event),
    onBlur: ({ event }) => options.onBlur(event),
  });

  const marks = (): Marks => ({
    active: toggles.filter((name) => editor.isActive(name)),
    level: ([1, 2, 3] as const).find((level) => editor.isActive("heading", { level })) ?? 0,
    link: String(editor.getAttributes("link").href ?? ""),
    canUndo: editor.can().undo(),
    canRedo: editor.can().redo(),
  });

  const run: Record<Command, () => void> = {
    undo: () => editor.chain().focus().undo().run(),
    redo: () => editor.chain().focus().redo().run(),
    bold: () => editor.chain().focus().toggleBold().run(),
    italic: () => editor.chain().focus().toggleItalic().run(),
    underline: () => editor.chain().focus().toggleUnderline().run(),
    strike: () => editor.chain().focus().toggleStrike().run(),
    bulletList: () => editor.chain().focus().toggleBulletList().run(),
    orderedList: () => editor.chain().focus().toggleOrderedList().run(),
    blockquote: () => editor.chain().focus().toggleBlockquote().run(),
    clear: () => editor.chain().focus().unsetAllMarks().clearNodes().run(),
  };

  return {
    run: (command: Command) => run[command](),
    setLevel(level: Level) {
      const chain = editor.chain().focus();
      // Level 0 is falsy and so leads to the paragraph.
      (level ? chain.setHeading({ level }) : chain.setParagraph()).run();
    },
    /** Sets a link. An empty address removes it; without a selection, the address is inserted as the text. */
    setLink(href: string) {
      // With the cursor inside a link, the change covers the whole link and not just one point of
      // it.
      const chain = editor.chain().focus().extendMarkRange("link");
      if (!href) return void chain.unsetLink().run();
      // The chain has not run yet, so the state still shows the user's own selection; a bare
      // cursor in a link therefore needs the second test.
      if (!editor.state.selection.empty || editor.isActive("link")) return void chain.setLink({ href }).run();
      chain.insertContent({ type: "text", text: href, marks: [{ type: "link", attrs: { href } }] }).run();
    },
    insertText: (text: string) => void editor.chain().focus().insertContent({ type: "text", text }).run(),
    setHtml(html: string) {
      // Owners may hand back what onEdit just gave them. Setting it again would disturb the
      // cursor, so equal HTML is skipped, and other HTML is set without calling onEdit.
      if (html !== read()) editor.commands.setContent(html, { emitUpdate: false });
    },
    setEditable: (editable: boolean) => editor.setEditable(editable, false),
    focus: () => void editor.commands.focus(),
    destroy: () => editor.destroy(),
  };
}
