// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import { httpClient } from "@/core/services/http";
import Pagamento from "./Pagamento.vue";

const found = (selector: string) => document.body.querySelector<HTMLElement>(selector);

it.each([
  ["TRANSACTION_STATUS_AUTHORIZED", 1],
  ["TRANSACTION_STATUS_CANCELED", 0],
])("closed with the X while the customer pays, a Pix that is %s ends %i sale", async (status, ended) => {
  setActivePinia(createPinia());
  const asked: string[] = [];
  vi.spyOn(httpClient, "request").mockImplementation(async ({ url = "" }) => {
    asked.push(url);
    const pix = {
      id: "pix",
      nome: "Pix",
      tipoPagamento: "PIX",
      situacao: "ATIVO",
      disponivelVenda: true,
      integration: { gatewayPix: { cobrancaPresencial: true } },
    };
    const answer = url.includes("cancel")
      ? { status }
      : { transactionId: "t", qrCodeString: "0002", status: "TRANSACTION_STATUS_PENDING", paymentMethodList: [pix] };
    return { data: answer, headers: {} } as never;
  });
  const wrapper = mount(Pagamento, {
    props: { modelValue: true, subtotal: 80, pedidoIds: ["sale"], inserePagamentosCallback: vi.fn(async () => true) },
    attachTo: document.body,
  });
  await vi.waitFor(() => expect(found(".payment__amount input")).toBeTruthy());
  found(".payment__amount input")!.focus();
  await flushPromises();
  dispatchEvent(new KeyboardEvent("keydown", { key: "F2" }));
  await vi.waitFor(() => expect(found(".pix-panel img")).toBeTruthy());
  found("[aria-label=Fechar]")!.click();
  found("[aria-label=Fechar]")!.click();
  await flushPromises();
  expect([wrapper.emitted("concluido")?.length ?? 0, asked.filter((url) => url.includes("cancel")).length]).toEqual([
    ended,
    1,
  ]);
  wrapper.unmount();
});

it("takes no payment for the key press that has opened it", async () => {
  setActivePinia(createPinia());
  const cash = { id: "cash", nome: "Dinheiro", tipoPagamento: "DINHEIRO", situacao: "ATIVO", disponivelVenda: true };
  vi.spyOn(httpClient, "request").mockResolvedValue({ data: { paymentMethodList: [cash] }, headers: {} } as never);
  const inserePagamentosCallback = vi.fn(async () => true);
  const wrapper = mount(Pagamento, {
    props: { modelValue: true, subtotal: 80, pedidoIds: ["sale"], inserePagamentosCallback },
    attachTo: document.body,
  });
  await vi.waitFor(() => expect(found(".payment__amount input")).toBeTruthy());
  await wrapper.setProps({ modelValue: false });
  const key = new KeyboardEvent("keydown", { key: "F2" });
  await new Promise((go) => setTimeout(go, 5));
  await wrapper.setProps({ modelValue: true });
  await flushPromises();
  dispatchEvent(key);
  await flushPromises();
  expect(inserePagamentosCallback).not.toHaveBeenCalled();
  dispatchEvent(new KeyboardEvent("keydown", { key: "F2" }));
  await vi.waitFor(() => expect(inserePagamentosCallback).toHaveBeenCalledOnce());
  wrapper.unmount();
});

it("goes on asking after Enter has chosen the instalments", async () => {
  setActivePinia(createPinia());
  const parcelas = [30, 60, 90].map((dias, place) => ({ id: String(place), numeroParcela: place + 1, dias }));
  const credit = { id: "credit", nome: "Crediário", tipoPagamento: "CREDIARIO", disponivelVenda: true, parcelas };
  vi.spyOn(httpClient, "request").mockResolvedValue({ data: { paymentMethodList: [credit] }, headers: {} } as never);
  const inserePagamentosCallback = vi.fn(async (_forms: object[]) => true);
  const wrapper = mount(Pagamento, {
    props: { modelValue: true, subtotal: 80, pedidoIds: ["sale"], inserePagamentosCallback },
    attachTo: document.body,
  });
  await vi.waitFor(() => expect(found(".payment__amount input")).toBeTruthy());
  found(".payment__amount input")!.focus();
  await vi.waitFor(() => expect(found("[aria-label=Parcelas]")).toBeTruthy());
  const press = async (key: string) => {
    found("[aria-label=Parcelas]")!.dispatchEvent(
      new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }),
    );
    await flushPromises();
  };
  for (const key of ["ArrowDown", "ArrowDown", "ArrowDown", "Enter"]) await press(key);
  expect(inserePagamentosCallback).not.toHaveBeenCalled();
  await press("Enter");
  await vi.waitFor(() => expect(inserePagamentosCallback).toHaveBeenCalledOnce());
  expect(inserePagamentosCallback.mock.calls[0]![0]).toMatchObject([{ quantidadeParcelas: 3 }]);
  wrapper.unmount();
});

it("an amount that was only proposed gives way to what is typed elsewhere", async () => {
  setActivePinia(createPinia());
  const paymentMethodList = ["DINHEIRO", "CARTAO CREDITO", "PIX"].map((tipoPagamento) => ({
    ...{ id: tipoPagamento, nome: tipoPagamento, tipoPagamento, disponivelVenda: true },
  }));
  vi.spyOn(httpClient, "request").mockResolvedValue({ data: { paymentMethodList }, headers: {} } as never);
  const inserePagamentosCallback = vi.fn(async (_forms: object[]) => true);
  const wrapper = mount(Pagamento, {
    props: { modelValue: true, subtotal: 80, pedidoIds: ["sale"], inserePagamentosCallback },
    attachTo: document.body,
  });
  const inputs = () => [...document.body.querySelectorAll<HTMLInputElement>(".payment__amount input")];
  await vi.waitFor(() => expect(inputs()).toHaveLength(3));
  const type = async (place: number, text: string) => {
    const input = inputs()[place]!;
    input.focus();
    await flushPromises();
    input.value = text;
    input.dispatchEvent(new Event("input", { bubbles: true }));
    await flushPromises();
  };
  await type(0, "30");
  await type(2, "50");
  // The cash was less, and the cursor passes by the card on its way to the Pix.
  await type(0, "20");
  inputs()[1]!.focus();
  await type(2, "60");
  dispatchEvent(new KeyboardEvent("keydown", { key: "F2" }));
  await vi.waitFor(() => expect(inserePagamentosCallback).toHaveBeenCalledOnce());
  expect(inserePagamentosCallback.mock.calls[0]![0]).toMatchObject([
    { tipoPagamento: "DINHEIRO", valor: 20 },
    { tipoPagamento: "PIX", valor: 60 },
  ]);
  wrapper.unmount();
});

it("gives up the fine of a late month whose total stands on a note", async () => {
  setActivePinia(createPinia());
  const cash = { id: "cash", nome: "Dinheiro", tipoPagamento: "DINHEIRO", situacao: "ATIVO", disponivelVenda: true };
  vi.spyOn(httpClient, "request").mockResolvedValue({ data: { paymentMethodList: [cash] }, headers: {} } as never);
  const aplicaDescontoCallback = vi.fn(async () => wrapper.setProps({ subtotal: 120, encargos: 0 }));
  const amounts = { subtotal: 122.72, descontoValor: 10, encargos: 2.72, notaEmitida: "NFS-e 11" };
  const wrapper = mount(Pagamento, {
    props: { modelValue: true, ...amounts, aplicaDescontoCallback, inserePagamentosCallback: vi.fn(async () => true) },
    attachTo: document.body,
  });
  const button = () => [...document.body.querySelectorAll("button")].find((one) => /Dispensar/.test(one.textContent));
  await vi.waitFor(() => expect(button()).toBeTruthy());
  button()!.click();
  await flushPromises();
  expect(aplicaDescontoCallback).toHaveBeenCalledWith(12.72);
  expect(button()).toBeUndefined();
  wrapper.unmount();
});

it("tells of the customer's credit, without letters that only pay for exchanges", async () => {
  setActivePinia(createPinia());
  const cash = { id: "cash", nome: "Dinheiro", tipoPagamento: "DINHEIRO", situacao: "ATIVO", disponivelVenda: true };
  const cartaCreditoList = [{ saldo: 120 }, { saldo: 35, soTroca: true }, { saldo: 7.5 }];
  vi.spyOn(httpClient, "request").mockResolvedValue({
    data: { paymentMethodList: [cash], cartaCreditoList },
    headers: {},
  } as never);
  const wrapper = mount(Pagamento, {
    props: { modelValue: true, subtotal: 120, pessoaId: "fabio", inserePagamentosCallback: vi.fn(async () => true) },
    attachTo: document.body,
  });
  await vi.waitFor(() => expect(document.body.textContent).toMatch(/O cliente tem R\$\s127,50 em carta de crédito/));
  wrapper.unmount();
});
