// @vitest-environment happy-dom
import { mount } from "@vue/test-utils";
import { expect, it } from "vitest";
import AppButton from "@/core/kit/AppButton.vue";
import TextBox from "@/core/kit/fields/TextBox.vue";
import { cancelBoletoFields } from "@/modules/billing/shared/fields";
import Cancelamento from "./Cancelamento.vue";

// Enter is pressed three times: with no reason, with one, and again while `loading` is set. Only
// the second may emit, so a single `confirmar` with the typed text is expected.
it("cancels once, however often Enter is pressed while the server answers", async () => {
  const form = mount(Cancelamento, { global: { components: { TextBox, FButton: AppButton } } });
  const reason = form.find("input");
  await reason.trigger("keydown", { key: "Enter" });
  await reason.setValue("Cliente desistiu");
  await reason.trigger("keydown", { key: "Enter" });
  await form.setProps({ loading: true });
  await reason.trigger("keydown", { key: "Enter" });
  expect(form.emitted("confirmar")).toEqual([["Cliente desistiu"]]);
});

// The limit of the input follows the field definition that is passed in: `motivo` of the boleto
// fields allows 200 characters, and without props the form falls back to 255.
it("takes no longer reason than the request that carries it", () => {
  const global = { components: { TextBox, FButton: AppButton } };
  const lengthFor = (props: object) => mount(Cancelamento, { global, props }).find("input").attributes("maxlength");
  expect(lengthFor({ of: cancelBoletoFields, name: "motivo" })).toBe("200");
  expect(lengthFor({})).toBe("255");
});
