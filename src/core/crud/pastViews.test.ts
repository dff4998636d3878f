// @vitest-environment happy-dom
import { mount } from "@vue/test-utils";
import { describe, expect, it, vi } from "vitest";
import { nextTick, reactive } from "vue";
import Alteracoes from "./Alteracoes.vue";
import type { Version } from "./audit";
import AuditVersions from "./AuditVersions.vue";

describe("versions of a record", () => {
  // Newest first. Only `name` differs between the two, and version 1 has no user name; the checks
  // below rest on both.
  const versions = [
    {
      version: 2,
      action: "UPDATE",
      userName: "Ana",
      createdAt: "2026-03-02T12:00:00Z",
      data: { name: "VIP", color: "red" },
    },
    {
      version: 1,
      action: "CREATE",
      userName: "",
      createdAt: "2026-03-01T12:00:00Z",
      data: { name: "Cliente", color: "red" },
    },
  ] as unknown as Version[];

  // `undefined` means still loading and an empty list means none, so the two must not be treated
  // alike.
  it.each<[string, Version[] | undefined, string]>([
    ["while they load", undefined, "Carregando versões…"],
    ["when there are none", [], "Este registro não tem versões guardadas."],
  ])("say so %s", (_when, given, text) =>
    expect(mount(AuditVersions, { props: { versions: given } }).text()).toBe(text),
  );

  it("show the data of the chosen one, and what sets two apart", async () => {
    const view = mount(AuditVersions, { props: { versions, captionOf: (field) => field } });
    expect(view.text()).toContain("Escolha uma versão");
    // Skips the first button, which is version 2, and takes the one for version 1.
    const [, first] = view.findAll("nav button");
    await first!.trigger("click");
    expect(JSON.parse(view.find("pre").text())).toEqual(versions[1]!.data);
    expect(first!.text()).toContain("Sistema");
    // Emits the select box's event directly, in place of opening it, to compare version 1 with
    // version 2.
    view.findComponent({ name: "SelectBox" }).vm.$emit("update:modelValue", 2);
    await nextTick();
    // One row only, since `color` is equal in both. Its cells run together as text: the field
    // name, `Cliente`, `VIP`.
    expect(view.findAll("tbody tr").map((row) => row.text())).toEqual(["nameClienteVIP"]);
  });
});

it("change records are read one at a time, and there is a date only where the record has one", async () => {
  const schema = reactive<{ record: Record<string, unknown> }>({ record: {} });
  // Stands in for the real screen and draws just its slot. The props are declared so that the test
  // can read them from the stub.
  const frame = { name: "CrudScreen", props: ["formsValidation", "enableButtonNew"], template: "<div><slot /></div>" };
  const tab = mount(Alteracoes, {
    props: { service: { alteracoesSchema: schema } as never, formPedido: {} },
    global: { stubs: { CrudScreen: frame } },
  });
  // Functions, so that each check reads what is drawn at that moment.
  const forms = () => tab.findComponent(frame).props("formsValidation");
  const captions = () => tab.findAll("label").map((label) => label.text());
  expect([forms(), captions()]).toEqual([[], []]);
  schema.record = { referencia: "R1", createdAt: "2026-03-02T12:00:00Z" };
  // The fields come through dynamic imports, which a single tick would not wait for.
  await vi.dynamicImportSettled();
  expect(forms()).toHaveLength(1);
  expect(captions()).toEqual(["Referência", "Criado em", "Quantidade", "Origem", "Origem Número", "Tipo"]);
  expect(tab.findAll("input").every((input) => input.element.readOnly || input.element.disabled)).toBe(true);
  // Replaces the record with one that has no `createdAt`: its caption must go, not stay from the
  // record before. One tick is enough by now, as the imports are done.
  schema.record = { referencia: "R2" };
  await nextTick();
  expect(captions()).not.toContain("Criado em");
});
