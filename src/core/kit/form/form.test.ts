// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { defineComponent, h, nextTick, ref } from "vue";
import { describe, expect, it, vi } from "vitest";
import Dialog from "../dialog/Dialog.vue";
import CheckboxField from "../fields/CheckboxField.vue";
import TextArea from "../fields/TextArea.vue";
import TextBox from "../fields/TextBox.vue";
import { columnsFor, requestedColumns, spanOf, usersColumns } from "./columns";
import FForm from "./FForm.vue";
import Form from "./Form.vue";
import FormView from "./FormView.vue";
import { prepareItem } from "./formItems";

const required = [{ required: true }];

describe("f-form", () => {
  it("collects the errors of its fields, locked ones never", () => {
    const log = vi.spyOn(console, "log").mockImplementation(() => {});
    const form = mount(FForm, {
      slots: {
        default: () => [
          h(TextBox, { caption: "Nome", validations: required }),
          h(TextBox, { validations: required }),
          h(TextBox, { caption: "Código", validations: required, disabled: true }),
          h(TextArea, { label: "Obs.", validations: required, readOnly: true }),
        ],
      },
    });
    expect(form.vm.validateWithErrors()).toEqual({
      isValid: false,
      errors: [
        { campo: "Nome", mensagens: ["O campo Nome é obrigatório"] },
        { campo: "Campo", mensagens: ["Esse campo é obrigatório"] },
      ],
    });
    expect(form.emitted("validate")).toEqual([[false]]);
    expect(log).toHaveBeenCalledWith(expect.stringContaining('campos nao validados [{"campo":"Nome","validacoes"'));
  });

  it("is valid without fields, and forgets fields that are gone", async () => {
    const shown = ref(true);
    const form = mount(FForm, { slots: { default: () => (shown.value ? h(TextBox, { validations: required }) : []) } });
    expect(form.vm.validate()).toBe(false);
    shown.value = false;
    await nextTick();
    expect(form.vm.validateWithErrors()).toEqual({ isValid: true, errors: [] });
  });

  it("submits on Enter in a field, and leaves it to text areas and buttons", async () => {
    const form = mount(FForm, {
      slots: { default: () => [h(TextBox), h(TextArea), h("button")] },
      attachTo: document.body,
    });
    const press = (selector: string) => {
      const event = new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true });
      form.find(selector).element.dispatchEvent(event);
      return event.defaultPrevented;
    };
    expect([press("input"), press("textarea"), press("button")]).toEqual([true, false, false]);
    expect(form.emitted("submit")).toHaveLength(1);
    form.vm.submit();
    expect(form.emitted("submit")).toHaveLength(2);
    form.unmount();
  });

  it("keeps what was typed when it forgets the errors", async () => {
    const form = mount(FForm, { slots: { default: () => h(TextBox, { validations: [{ email: true }] }) } });
    const input = form.find("input");
    await input.setValue("ana");
    form.vm.validate();
    await nextTick();
    expect(input.attributes("aria-invalid")).toBe("true");
    expect(document.getElementById(input.attributes("aria-describedby")!) ?? form.find(".f-field__error").text()).toBe(
      "Email inválido",
    );
    form.vm.reset();
    await nextTick();
    expect([input.element.value, input.attributes("aria-invalid")]).toEqual(["ana", undefined]);
  });
});

describe("fields", () => {
  it("are checked when the user leaves them, and follow each change from then on", async () => {
    const field = mount(TextBox, { props: { validations: [{ min: 3 }], caption: "Nome" } });
    const input = field.find("input");
    await input.setValue("a");
    expect(field.find(".f-field__error").text()).toBe("");
    await input.trigger("blur");
    expect(field.find(".f-field__error").text()).toContain("pelo menos 3");
    await input.setValue("abc");
    expect(field.find(".f-field__error").text()).toBe("");
  });

  it("tick only what is true, and ask for the tick when required", async () => {
    const editing = ref(true);
    const box = mount(CheckboxField, {
      props: { modelValue: "true", caption: "Aceito", validations: required },
      global: { provide: { formViewEditing: editing } },
    });
    const input = box.find("input");
    expect(input.element.checked).toBe(false);
    expect(box.vm.methods.validate()).toEqual(["O campo Aceito é obrigatório"]);
    editing.value = false;
    await nextTick();
    expect(input.element.disabled).toBe(true);
    expect(box.vm.methods.validate()).toEqual([]);
  });

  it("are all disabled with their form, and none of a dialog in it", async () => {
    const form = mount(FormView, {
      props: { disabled: true },
      slots: {
        default: () => [
          h(TextBox, { validations: required }),
          h(Dialog, { modelValue: true, title: "Outro" }, () => h(TextBox, { "data-field": "own" })),
        ],
      },
      attachTo: document.body,
    });
    await flushPromises();
    expect(form.find("input").element.disabled).toBe(true);
    expect(form.vm.validate()).toMatchObject({ isValid: true });
    expect(document.querySelector<HTMLInputElement>("[data-field=own]")!.disabled).toBe(false);
    await form.setProps({ disabled: false });
    expect(form.find("input").element.disabled).toBe(false);
    form.unmount();
  });

  it("keep their new value where the owner takes none", async () => {
    const field = mount(TextBox, { props: { modelValue: "a", caseOption: "upper" } });
    await field.find("input").setValue("ab");
    expect(field.emitted("update:modelValue")).toEqual([["AB"]]);
    expect(field.find("input").element.value).toBe("AB");
    await field.setProps({ modelValue: "x" });
    expect(field.find("input").element.value).toBe("X");
  });

  it("guard against saved sign-ins until the user enters", async () => {
    const [guarded, open] = [mount(TextBox), mount(TextBox, { props: { autocomplete: true } })];
    expect(guarded.find("input").attributes()).toMatchObject({
      readonly: "",
      autocomplete: "new-password",
      "data-lpignore": "true",
    });
    expect(open.find("input").attributes("readonly")).toBeUndefined();
    await guarded.find("input").trigger("focus");
    expect(guarded.find("input").attributes("readonly")).toBeUndefined();
  });
});

describe("Enter", () => {
  const Fields = defineComponent({
    render: () => h(FormView, () => [h(TextBox, { id: "a" }), h(TextBox, { disabled: true }), h(TextArea), h(TextBox)]),
  });

  it.each([
    ["goes on where a form does nothing with it", {}, 1],
    ["stays where a form submits", { onSubmit: () => {} }, 0],
  ])("%s", (_, props, expected) => {
    const form = mount(() => h(FormView, () => h(FForm, props, () => [h(TextBox), h(TextBox)])), {
      attachTo: document.body,
    });
    const fields = form.findAll<HTMLInputElement>("input").map(({ element }) => element);
    fields[0]!.focus();
    fields[0]!.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true }));
    expect(fields.indexOf(document.activeElement as HTMLInputElement)).toBe(expected);
    form.unmount();
  });

  it("walks through the fields that can be edited, and ends at the last", () => {
    const form = mount(Fields, { attachTo: document.body });
    const fields = form.findAll<HTMLInputElement>("input, textarea").map(({ element }) => element);
    const press = (options: KeyboardEventInit = {}) =>
      document.activeElement!.dispatchEvent(
        new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true, ...options }),
      );
    const at = () => fields.indexOf(document.activeElement as HTMLInputElement);
    fields[0]!.focus();
    press({ shiftKey: true });
    expect(at()).toBe(0);
    press();
    expect(at()).toBe(2);
    press();
    expect(at()).toBe(2);
    fields[3]!.focus();
    press();
    expect(at()).toBe(3);
    form.unmount();
  });
});

describe("Form", () => {
  it("checks the first of two fields of one caption", () => {
    const items = ["a", "b"].map((dataField) => ({ dataField, label: { text: "Nome" }, validationRules: required }));
    const form = mount(Form, { props: { formData: {}, items } });
    expect(form.vm.validateWithErrors().errors).toHaveLength(1);
  });

  it("writes into the data and tells the item", async () => {
    const onValueChanged = vi.fn();
    const formData: Record<string, unknown> = { nome: "a" };
    const form = mount(Form, {
      props: { formData, items: [{ dataField: "nome", editorOptions: { onValueChanged } }] },
    });
    await form.find("input").setValue("b");
    expect(formData.nome).toBe("b");
    expect(onValueChanged).toHaveBeenCalledExactlyOnceWith({ value: "b" });
  });

  it("gives number boxes two decimals, unless the item says otherwise", () => {
    expect(prepareItem({ editorType: "NumberBox", editorOptions: { format: "#0" } }).props).toMatchObject({
      format: "#0",
      step: 0.01,
      showSpinButtons: false,
    });
    expect(prepareItem({ editorType: "NumberBox" }).props).toMatchObject({ format: { precision: 2 } });
  });

  it.each([
    ["TextBox", true, "Ajuda"],
    ["TextBox", false, undefined],
    ["CheckBox", false, "Ajuda"],
  ])("%s with its label shown: %s has the help %s", (editorType, visible, help) => {
    const { props } = prepareItem({ dataField: "a", editorType, label: { visible }, helpText: "Ajuda" });
    expect(props.helpMessage).toBe(help);
  });
});

it.each([
  [3, 600, undefined, 2],
  ["3", 2000, undefined, 3],
  [3, 100, undefined, 1],
  [2, 400, 200, 1],
  ["auto", 600, undefined, "auto"],
  [3, undefined, undefined, 3],
])("%s columns in %s px of at least %s px give %s", (count, width, least, columns) => {
  expect(columnsFor(requestedColumns(count), width, least, "12px")).toBe(columns);
});

it("spans no more columns than there are", () => {
  expect([spanOf(3, ref(2)), spanOf(1, ref(2)), spanOf("3")]).toEqual(["span 2", undefined, "span 3"]);
});

it.each([
  [4, "auto", 4],
  [4, 2, 2],
  [1, 3, 1],
  ["auto", 2, 2],
] as const)("a screen's %s columns, for a user who wants %s at most: %s", (count, most, columns) => {
  expect(usersColumns(count, { colCount: most })).toBe(columns);
});
