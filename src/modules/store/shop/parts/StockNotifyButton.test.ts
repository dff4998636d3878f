// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { createPinia } from "pinia";
import { expect, it, vi } from "vitest";
import { ask } from "../api";
import StockNotifyButton from "./StockNotifyButton.vue";

vi.mock("../api", () => ({ ask: vi.fn(), failureText: (failure: Error) => failure.message }));

it("sends a contact once, however often it is sent off, and after a failure again", async () => {
  // This promise stays open until the test rejects it, so that a second submit can arrive while
  // the first request is still under way.
  const answer = Promise.withResolvers<never>();
  vi.mocked(ask).mockReturnValueOnce(answer.promise).mockResolvedValueOnce({});
  const button = mount(StockNotifyButton, { props: { productId: "p1" }, global: { plugins: [createPinia()] } });
  await button.find("button").trigger("click");
  const send = () => button.find("form").trigger("submit");
  await button.find("input").setValue("ana@");
  await send();
  expect([button.find("[role=alert]").text(), vi.mocked(ask).mock.calls.length]).toEqual([
    "Informe um e-mail válido",
    0,
  ]);
  await button.find("input").setValue(" ana@exemplo.com ");
  await send();
  // The first request is still waiting for its answer, so this submit must send nothing. The
  // single call counted below proves it.
  await send();
  answer.reject(new Error("Sem conexão"));
  await flushPromises();
  expect([button.find("[role=alert]").text(), vi.mocked(ask).mock.calls.length]).toEqual(["Sem conexão", 1]);
  // The failure has ended the first attempt, so the same contact may be sent again without being
  // typed anew.
  await send();
  await flushPromises();
  expect(button.find("[role=status]").text()).toContain("Combinado!");
  // Both requests carry the address without the blanks typed around it.
  expect(vi.mocked(ask).mock.calls.map(([, request]) => request)).toEqual(
    Array(2).fill({ slug: "", productId: "p1", email: "ana@exemplo.com" }),
  );
});
