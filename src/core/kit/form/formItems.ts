import type { NumberFormat } from "../fields/typedNumber";
import type { Validations } from "./validation";

/** A field of a form as screens describe it. */
export interface FormItemDescription {
  dataField?: string;
  label?: { text?: string; visible?: boolean };
  /** Name of a control: "NumberBox". */
  editorType?: string;
  /** Props of the control; `autocomplete` lifts the autofill guard. */
  editorOptions?: Record<string, unknown> & {
    format?: NumberFormat;
    onValueChanged?: (event: { value: unknown }) => void;
  };
  validationRules?: Validations;
  helpText?: string;
  /** Name of the slot that draws the editor. */
  template?: string;
  visible?: boolean;
  colSpan?: number;
  itemType?: "simple" | "group" | "empty";
  caption?: string;
  colCount?: number | "auto";
  items?: FormItemDescription[];
}

export type EditorName =
  | "TextBox"
  | "TextArea"
  | "NumberBox"
  | "DateTimeBox"
  | "SelectBox"
  | "TagBox"
  | "CheckboxField"
  | "Switch"
  | "RadioGroup";

const ALIASES: Record<string, EditorName> = {
  DateBox: "DateTimeBox",
  CheckBox: "CheckboxField",
  Lookup: "SelectBox",
  Autocomplete: "SelectBox",
};

/** The control of an item by its short name; a text box by default. */
const editorName = (type = "TextBox"): EditorName => ALIASES[type] ?? (type as EditorName);

/** These editors have a caption of their own, beside which the help icon is placed if the label is hidden. */
const WITH_OWN_TEXT: EditorName[] = ["CheckboxField", "Switch"];

const NUMBER_DEFAULTS = { format: { type: "fixedPoint", precision: 2 }, showSpinButtons: false, step: 0.01 };

/** An item with everything its control needs; groups keep their members, each prepared in the same way. */
export interface PreparedItem extends Omit<FormItemDescription, "items"> {
  editor: EditorName;
  props: Record<string, unknown>;
  items?: PreparedItem[];
}

export function prepareItem(item: FormItemDescription): PreparedItem {
  const editor = editorName(item.editorType);
  const { onValueChanged: _, ...options } = item.editorOptions ?? {};
  const isNamed = item.label?.visible !== false && item.label?.text !== "";
  return {
    ...item,
    editor,
    items: item.items?.map(prepareItem),
    props: {
      caption: isNamed ? (item.label?.text ?? item.dataField) : undefined,
      validations: item.validationRules,
      helpMessage: isNamed || WITH_OWN_TEXT.includes(editor) ? item.helpText : undefined,
      ...(editor === "NumberBox" && NUMBER_DEFAULTS),
      ...options,
    },
  };
}
