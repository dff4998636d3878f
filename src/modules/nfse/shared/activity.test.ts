// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import FormItem from "@/core/kit/form/FormItem.vue";
import TextBox from "@/core/kit/fields/TextBox.vue";
import Cnae from "./Cnae.vue";
import CodigoServicoNFse from "./CodigoServicoNFse.vue";

/**
 * `vi.mock` is hoisted above this constant; that works because the mock reads `names` only when a
 * look-up is called, not when the module is set up.
 */
const names: Record<string, string> = { "6201501": "Programas sob encomenda", "4520001": "Reparação de veículos" };
vi.mock("./cnaeLookup", () => ({ lookupCnae: vi.fn(async (code: string) => names[code] ?? "") }));

setActivePinia(createPinia());
const global = {
  components: { TextBox, FormItem },
  stubs: { LoadPanel: true, FormView: { template: "<div><slot /></div>" }, "f-lookup": true },
};

// Plays the parent: it accepts the code, empties it as for the next record, then types the same
// code again. Two events must come out; a field that remembered its last code would emit just one.
it("a code that was typed for one record can be typed for the next one", async () => {
  const field = mount(Cnae, { props: { codigo: "", nome: "" }, global });
  const type = async (text: string) => {
    await field.find("input").setValue(text);
    await field.find("input").trigger("blur");
  };
  await type("6201501");
  await field.setProps({ codigo: "6201501" });
  await field.setProps({ codigo: "" });
  await type("6201501");
  expect(field.emitted("codigo")!.filter(([code]) => code === "6201501")).toHaveLength(2);
});

it("the description is that of the record's own activity, though both share a service code", async () => {
  // The service code stays "1" while the activity changes, so a description tied to the service
  // code would remain the old one.
  const coding = { codigoServicoId: "1", cnaeCodigo: "6201501" };
  const field = mount(CodigoServicoNFse, { props: { modelValue: coding }, global });
  const shown = () => field.findComponent(Cnae).props("nome");
  await flushPromises();
  expect(shown()).toBe("Programas sob encomenda");
  await field.setProps({ modelValue: { ...coding, cnaeCodigo: "4520001" } });
  await flushPromises();
  expect(shown()).toBe("Reparação de veículos");
  // As new services hold it.
  await field.setProps({ modelValue: { cnaeCodigo: null } as object });
  // The look-up is asynchronous, so the description is read after pending promises settle; a null
  // activity must clear the text of the one before.
  await flushPromises();
  expect(shown()).toBe("");
});
