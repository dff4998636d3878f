// @vitest-environment happy-dom
import { mount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it } from "vitest";
import { costFields } from "@/modules/production/costFields";
import Field from "@/core/kit/fields/Field.vue";
import NumberBox from "@/core/kit/fields/NumberBox.vue";
import SelectBox from "@/core/kit/fields/SelectBox.vue";
import Switch from "@/core/kit/fields/Switch.vue";
import TextArea from "@/core/kit/fields/TextArea.vue";
import TextBox from "@/core/kit/fields/TextBox.vue";

beforeEach(() => setActivePinia(createPinia()));

// Each row holds the field's name, the caller's own props, the control expected and the props it
// must get. The two rows for "description" show how the caller decides: rows 2 gives a TextArea
// with the length 500, while an own caption and a maxLength of 20 give a TextBox with just these.
it.each([
  ["name", {}, TextBox, { caption: "Custo", maxLength: 100 }],
  ["description", { rows: 2 }, TextArea, { caption: "Observação", maxLength: 500, rows: 2 }],
  ["description", { caption: "Motivo", maxLength: 20 }, TextBox, { caption: "Motivo", maxLength: 20 }],
  ["value", {}, NumberBox, { caption: "Valor", format: "currency" }],
  ["type", {}, SelectBox, { caption: "Cobrança", options: costFields.type.options }],
  ["active", {}, Switch, { caption: "Ativo" }],
] as const)("%s with %j is drawn as its table and the schema say", (name, own, control, expected) => {
  const field = mount(Field as never, { props: { of: costFields, name, modelValue: null, ...own } as never });
  // getComponent throws if another control was drawn; toMatchObject ignores props that the row
  // does not name.
  expect(field.getComponent(control as typeof TextBox).props()).toMatchObject(expected);
});
