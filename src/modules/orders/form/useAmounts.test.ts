// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import { PedidoService } from "../shared/PedidoService";
import { useOrderBase } from "./base";
import { useAmounts } from "./useAmounts";

it.each([
  ["none so far", 0, undefined],
  ["one that lasts", 30, 30],
])(
  "a discount given while a month of a contract is paid is for this month, where it has %s",
  async (_, had, lasting) => {
    setActivePinia(createPinia());
    const service = new PedidoService("TIPO_CONTRACT");
    const contract = { number: "4" };
    service.setRecord({ id: "c", situacao: "PENDENTE", descontoValor: had, contract } as never);
    vi.spyOn(service, "save").mockResolvedValue({} as never);
    const { aplicaDesconto, descontaAoReceber } = useAmounts(useOrderBase(service, () => undefined));
    await descontaAoReceber(50);
    expect(service.record).toMatchObject({ descontoValor: 50, contract: { number: "4" } });
    expect(service.record.contract).toMatchObject({ adjustmentsThisCycleOnly: true });
    expect(service.record.contract!.descontoPermanente).toBe(lasting);
    // In the document itself people say for how long it holds.
    service.setRecord({ id: "c", situacao: "PENDENTE", contract } as never);
    await aplicaDesconto(50);
    expect(service.record.contract!.adjustmentsThisCycleOnly).toBeUndefined();
    await aplicaDesconto(50, false, true);
    expect(service.record.contract!.adjustmentsThisCycleOnly).toBe(true);
  },
);

it.each([
  ["more", 80, 30],
  ["the same", 30, undefined],
])("of a lasting discount, %s for this cycle alone leaves the next ones what they had", async (_, value, lasting) => {
  setActivePinia(createPinia());
  const service = new PedidoService("TIPO_CONTRACT");
  const had = { descontoValor: 30, acrescimoValor: 5, contract: { number: "4" } };
  service.setRecord({ id: "c", situacao: "PENDENTE", ...had } as never);
  vi.spyOn(service, "save").mockResolvedValue({} as never);
  await useAmounts(useOrderBase(service, () => undefined)).aplicaDesconto(value, false, true);
  const terms = { number: "4", adjustmentsThisCycleOnly: true, acrescimoPermanente: 5 };
  expect(service.record.contract).toEqual({ ...terms, ...(lasting && { descontoPermanente: lasting }) });
});

it("a discount that is typed after a part was paid leaves the one that this payment has brought", async () => {
  setActivePinia(createPinia());
  const service = new PedidoService("ped");
  const pix = { situacao: "EFETIVADO", valorPago: 100, descontoValor: 5.26 };
  vi.spyOn(service, "save").mockResolvedValue({} as never);
  const { aplicaDesconto, descontaAoReceber } = useAmounts(useOrderBase(service, () => undefined));
  for (const [apply, value, whole] of [
    [aplicaDesconto, 20, 25.26],
    [descontaAoReceber, 30, 35.26],
    [aplicaDesconto, 0, 5.26],
  ] as const) {
    const contract = { number: "4" };
    service.setRecord({ id: "p", situacao: "PENDENTE", descontoValor: 5.26, pagamentos: [pix], contract } as never);
    await apply(value);
    // A contract's next months have no such payment.
    expect(Boolean(service.record.contract!.adjustmentsThisCycleOnly)).toBe(apply === descontaAoReceber);
    expect(service.record.descontoValor).toBe(whole);
  }
});

it.each([
  [95, { encargosDispensados: 95 }, undefined],
  [100, { encargosDispensados: 95, adjustmentsThisCycleOnly: true }, 5],
])("of R$ %d off a late month, its fine goes first, and the rest comes off the price", async (value, terms, off) => {
  setActivePinia(createPinia());
  const service = new PedidoService("TIPO_CONTRACT");
  service.setRecord({ id: "c", situacao: "PENDENTE", valorTotal: 3000, contract: { encargos: 95 } } as never);
  vi.spyOn(service, "save").mockResolvedValue({} as never);
  await useAmounts(useOrderBase(service, () => undefined)).descontaAoReceber(value);
  expect(service.record.contract).toEqual({ encargos: 95, ...terms });
  expect(service.record.descontoValor).toBe(off);
});
