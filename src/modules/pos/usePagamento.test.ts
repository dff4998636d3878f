// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import { effectScope, nextTick, reactive } from "vue";
import { CorvaneService } from "@/core/connector/CorvaneService";
import { filterService } from "@/core/filters/FilterService";
import { formOf } from "./paymentForms";
import { FormaPagamentoService } from "./shared/FormaPagamentoService";
import { type PagamentoProps, usePagamento } from "./usePagamento";
import { FORMS_KEY } from "./usePaymentForms";

/** The dialog's part that calculates, as it is when it opens. */
function begin(props: PagamentoProps) {
  // The computed values and watchers that usePagamento creates belong to this scope, and
  // scope.stop() at the end of a test ends them. Without it a watcher would go on reacting to the
  // props of a finished test.
  const scope = effectScope();
  const payment = scope.run(() =>
    usePagamento({ props, concluido: vi.fn(), focusForm: vi.fn(), pixPresencial: vi.fn() }),
  )!;
  // Fills the discount and surcharge fields from the sale, as start() does, but without asking for
  // methods or checking the connection. With the fields left at 0, a sale that has a surcharge of
  // 20 would look as if somebody had typed it away, and paying would send 0 to the host.
  payment.takeAmounts();
  return { scope, payment };
}

it("gives no change for a payment that arrives with the sale after its answer was lost", async () => {
  setActivePinia(createPinia());
  const concluido = vi.fn();
  const sent: string[] = [];
  const props = reactive<PagamentoProps>({
    modelValue: true,
    subtotal: 80,
    pagamentos: [],
    inserePagamentosCallback: (forms) => {
      // counted() gives the form its id before the callback runs and keeps it on the form itself.
      // A second try therefore sends the same id, and the payment can be recognised when it comes
      // back with the sale.
      sent.push(...forms.map(({ paymentId }) => paymentId!));
      // The rejection leaves record() before it empties the forms, so the 80 stays in its field.
      return Promise.reject(new Error("A conexão caiu"));
    },
  });
  const scope = effectScope();
  const payment = scope.run(() => usePagamento({ props, concluido, focusForm: vi.fn(), pixPresencial: vi.fn() }))!;
  payment.formasPagamentos.value = [
    { ...formOf({ id: "cash", nome: "Dinheiro", tipoPagamento: "DINHEIRO" }), valor: 80 },
  ];
  // This resolves although the host rejects: finalizaPagamento catches the failure, keeps what was
  // typed and takes back the loading state.
  await payment.finalizaPagamento();
  expect([payment.formasPagamentos.value[0].valor, concluido.mock.calls.length]).toEqual([80, 0]);

  // The payment returns under the id that was sent. The watcher on the recorded payments then
  // empties the matching form. Since 80 - 80 leaves nothing open, it calls concluido itself,
  // without another press of the key. Had the form kept its 80 against an open amount of 0, the
  // summary would count that money as change.
  Object.assign(props, { totalPago: 80, pagamentos: [{ id: sent[0], situacao: "EFETIVADO", valorPago: 80 }] });
  // The watchers run before this tick resolves; checked earlier, the form would still hold its 80.
  await nextTick();
  expect([payment.summary.value.change, concluido.mock.calls.length]).toEqual([0, 1]);
  scope.stop();
});

it("finds the amounts of a refused payment again when the dialog comes back for the same sale only", async () => {
  setActivePinia(createPinia());
  const methods = ["DINHEIRO", "PIX"].map((tipo) => formOf({ id: tipo, nome: tipo, tipoPagamento: tipo }));
  // start() does not wait for the methods before it puts refused amounts back. The forms have to
  // be there at once, so they come from the session storage, while the request below stays without
  // an answer.
  sessionStorage.setItem(FORMS_KEY, JSON.stringify(methods));
  vi.spyOn(FormaPagamentoService.prototype, "formasPagamentoDisponivelVenda").mockReturnValue(new Promise(() => {}));
  vi.spyOn(CorvaneService.prototype, "verificaConexao").mockResolvedValue(false);
  const props = reactive<PagamentoProps>({
    modelValue: true,
    subtotal: 80,
    pedidoIds: ["sale"],
    inserePagamentosCallback: () => Promise.reject(new Error("O caixa está fechado")),
  });
  const scope = effectScope();
  const payment = scope.run(() =>
    usePagamento({ props, concluido: vi.fn(), focusForm: vi.fn(), pixPresencial: vi.fn() }),
  )!;
  const amounts = () => payment.formasPagamentos.value.map(({ valor }) => valor);
  payment.start();
  payment.formasPagamentos.value.forEach((form, index) => (form.valor = [50, 30][index]!));
  // The refusal keeps copies of the filled forms under the order ids and the open cents, here
  // "sale,8000". A changed amount would make another key, just as another order does.
  await payment.finalizaPagamento();
  payment.leave();
  payment.start();
  expect(amounts()).toEqual([50, 30]);
  payment.leave();
  // The key is now "next,8000", which does not match the one that was kept, so start() puts
  // nothing back.
  props.pedidoIds = ["next"];
  payment.start();
  expect(amounts()).toEqual([null, null]);
  scope.stop();
  sessionStorage.clear();
  vi.restoreAllMocks();
});

it("charges no card for a payment that would be refused", async () => {
  setActivePinia(createPinia());
  const crt = vi.spyOn(CorvaneService.prototype, "crt").mockRejectedValue(new Error("Sem terminal"));
  // The first check refuses and later ones pass, so one form goes through both outcomes.
  const check = vi.fn().mockRejectedValueOnce(new Error("Precisa de liberação")).mockResolvedValue({});
  const props = reactive<PagamentoProps>({
    modelValue: true,
    subtotal: 40,
    conferePagamentosCallback: check,
    inserePagamentosCallback: vi.fn(),
  });
  const scope = effectScope();
  const payment = scope.run(() =>
    usePagamento({ props, concluido: vi.fn(), focusForm: vi.fn(), pixPresencial: vi.fn() }),
  )!;
  payment.formasPagamentos.value = [
    { ...formOf({ id: "card", nome: "Débito", tipoPagamento: "CARTAO DEBITO" }), tefOuPos: "tef", valor: 40 },
  ];
  await payment.finalizaPagamento();
  // The indices read the first call, its first argument and the first form in it: the counted copy
  // that the check receives before the terminal is asked.
  expect([check.mock.calls[0][0][0].valor, crt.mock.calls.length]).toEqual([40, 0]);
  // The amount survived the refusal, and no new amount was proposed, so this press counts at once
  // without moving a clock.
  await payment.finalizaPagamento();
  expect(crt).toHaveBeenCalledOnce();
  scope.stop();
  vi.restoreAllMocks();
});

it("hears that somebody else has taken the money, and takes it no second time", async () => {
  setActivePinia(createPinia());
  const [concluido, pagoFora] = [vi.fn(), vi.fn()];
  const props = reactive<PagamentoProps>({
    modelValue: true,
    subtotal: 80,
    pagamentos: [],
    inserePagamentosCallback: vi.fn().mockRejectedValue({ code: "DOCUMENTO_FECHADO" }),
  });
  const scope = effectScope();
  const payment = scope.run(() =>
    usePagamento({ props, concluido, focusForm: vi.fn(), pixPresencial: vi.fn(), pagoFora }),
  )!;
  // The id of each payment is its amount as text. The 30 thus keeps its id from one call to the
  // next, and the watcher takes just the 50 for news.
  const arrive = (...paid: number[]) => {
    const pagamentos = paid.map((valorPago) => ({ id: String(valorPago), situacao: "EFETIVADO", valorPago }));
    Object.assign(props, { totalPago: paid.reduce((sum, value) => sum + value), pagamentos });
    return nextTick();
  };
  // 50 are still open, and the watcher returns before it looks for payments from elsewhere.
  await arrive(30);
  expect(pagoFora).not.toHaveBeenCalled();
  await arrive(30, 50);
  // The argument false says that no refused payment has told the user yet. concluido stays silent
  // because none of the arrived ids was sent from this dialog.
  expect([pagoFora.mock.calls, concluido.mock.calls.length]).toEqual([[[false]], 0]);

  // Who paid at the same moment, and was refused, has heard of it.
  await arrive(0);
  payment.formasPagamentos.value = [{ ...formOf({ id: "cash", nome: "Dinheiro" }), valor: 80 }];
  // The host's code DOCUMENTO_FECHADO sets isToldPaid. It lasts until the next try, so the payment
  // that arrives afterwards is reported with true.
  await payment.finalizaPagamento();
  await arrive(80);
  expect(pagoFora).toHaveBeenLastCalledWith(true);
  scope.stop();
});

it("pays a part once, and not the rest with it, when the key is pressed twice", async () => {
  // isEcho measures with performance.now(), so that clock alone is faked. Promises and nextTick
  // run as usual, and time stands still between two presses.
  vi.useFakeTimers({ toFake: ["performance"] });
  setActivePinia(createPinia());
  const paid: number[] = [];
  const props = reactive<PagamentoProps>({
    modelValue: true,
    subtotal: 300,
    totalPago: 0,
    inserePagamentosCallback: async (forms) => {
      paid.push(...forms.map(({ valor }) => Number(valor)));
      // Stands for the sale as it comes back: 300 - 100 leaves 200 open before the cursor moves
      // on.
      props.totalPago = paid.reduce((sum, value) => sum + value);
    },
  });
  const scope = effectScope();
  // The cursor goes back to the first method, which takes the rest.
  const payment = scope.run(() =>
    usePagamento({
      props,
      concluido: vi.fn(),
      // payment is read when the callback runs, long after the assignment, so the reference to a
      // constant still being declared does no harm.
      focusForm: () => payment.onFocusFormaPagamento(payment.formasPagamentos.value[0]),
      pixPresencial: vi.fn(),
    }),
  )!;
  payment.formasPagamentos.value = ["DINHEIRO", "PIX"].map((tipoPagamento) =>
    formOf({ id: tipoPagamento, nome: tipoPagamento, tipoPagamento }),
  );
  payment.formasPagamentos.value[1].valor = 100;
  await payment.finalizaPagamento();
  // finish() moves the focus in a nextTick of its own. After this one the 200 stand in the first
  // field as a placed amount.
  await nextTick();
  // No time has passed since record(), and the one filled field holds a placed amount, so isEcho
  // drops the press.
  await payment.finalizaPagamento();
  expect(paid).toEqual([100]);
  // 1500 ms is beyond ECHO_MS (1000), so the same 200 now count as seen.
  vi.advanceTimersByTime(1500);
  await payment.finalizaPagamento();
  expect(paid).toEqual([100, 200]);
  scope.stop();
  vi.useRealTimers();
});

it("takes no small sale by a method that is kept for larger ones, even when a discount made it small", async () => {
  setActivePinia(createPinia());
  const record = vi.fn(async () => true);
  const props = reactive<PagamentoProps>({ modelValue: true, subtotal: 120, inserePagamentosCallback: record });
  const scope = effectScope();
  const payment = scope.run(() =>
    usePagamento({ props, concluido: vi.fn(), focusForm: vi.fn(), pixPresencial: vi.fn() }),
  )!;
  payment.formasPagamentos.value = [
    formOf({ id: "b", nome: "Boleto", tipoPagamento: "BOLETO", valorVendaMaiorQue: 100 }),
  ];
  payment.onFocusFormaPagamento(payment.formasPagamentos.value[0]!);
  // 120 - 20.01 = 99.99, one cent below the minimum of 100. The refusal comes before the discount
  // is put on the sale.
  payment.state.descontoR = 20.01;
  payment.processaTecla("descontoR");
  await payment.finalizaPagamento();
  expect(record).not.toHaveBeenCalled();
  // 120 - 20 = 100. The comparison is strict, so a sale of exactly the minimum is accepted.
  payment.state.descontoR = 20;
  payment.processaTecla("descontoR");
  await payment.finalizaPagamento();
  expect(record).toHaveBeenCalledOnce();
  scope.stop();
});

it("asks for the whole bill when a waiter brings another round, with its service fee, while the guests are paying", async () => {
  vi.useFakeTimers({ toFake: ["performance"] });
  setActivePinia(createPinia());
  const paid: unknown[] = [];
  const surcharge = vi.fn();
  const props = reactive<PagamentoProps>({
    modelValue: true,
    subtotal: 200,
    acrescimoValor: 20,
    aplicaAcrescimoCallback: surcharge,
    aplicaDescontoCallback: async (value) => void (props.descontoValor = value),
    inserePagamentosCallback: async (forms) => paid.push(...forms.map(({ valor }) => valor)),
  });
  const { scope, payment } = begin(props);
  payment.formasPagamentos.value = ["CARTAO DEBITO", "PIX"].map((tipoPagamento) => ({
    ...formOf({ id: tipoPagamento, nome: tipoPagamento, tipoPagamento }),
    tefOuPos: "" as const,
  }));
  // Taken from the ref and not from the literals above, so that writing to them is seen by the
  // computed amounts.
  const [card, pix] = payment.formasPagamentos.value;
  pix!.valor = 50;
  payment.onFocusFormaPagamento(card!);
  payment.state.descontoP = 10;
  // 10 % of the subtotal of 200 is 20, and 200 - 20 + 20 of surcharge makes 200. With 50 on the
  // Pix, 150 remain for the card.
  payment.processaTecla("descontoP");
  expect(card!.valor).toBe(150);

  // The percentage is what was typed, so the discount grows to 30, while the untouched surcharge
  // is read from the sale: 300 - 30 + 30 = 300, less 50 for the Pix.
  Object.assign(props, { subtotal: 300, acrescimoValor: 30 });
  await nextTick();
  expect([card!.valor, pix!.valor, payment.state.descontoR]).toEqual([250, 50, 30]);
  // The key was on its way when the amount changed.
  pix!.valor = null;
  payment.onFocusFormaPagamento(card!);
  await payment.finalizaPagamento();
  expect(paid).toEqual([]);
  vi.advanceTimersByTime(1500);
  await payment.finalizaPagamento();
  // The surcharge field already agrees with the sale, so its callback is not called; only the
  // discount has to be sent.
  expect([paid, props.descontoValor, surcharge.mock.calls.length]).toEqual([[300], 30, 0]);
  scope.stop();
  vi.useRealTimers();
});

it("asks for the rest less the discount that is typed, and less the one that a part payment has brought", async () => {
  setActivePinia(createPinia());
  const [paid, discounts]: [unknown[], number[]] = [[], []];
  const props = reactive<PagamentoProps>({
    modelValue: true,
    subtotal: 360,
    descontoValor: 5.26,
    totalPago: 100,
    pagamentos: [{ id: "pix", situacao: "EFETIVADO", valorPago: 100, descontoValor: 5.26 }],
    // The callback gets the seller's part alone, while descontoValor holds both: 5.26 + 20 =
    // 25.26. Were the 5.26 left out, the typed discount would no longer agree with the sale and
    // would be read anew.
    aplicaDescontoCallback: async (value) => void (discounts.push(value), (props.descontoValor = 5.26 + value)),
    inserePagamentosCallback: async (forms) => paid.push(...forms.map(({ valor }) => valor)),
  });
  const { scope, payment } = begin(props);
  // The 5.26 came with the Pix, so nothing is left as the seller's discount. Open are 360 - 5.26 -
  // 100 = 254.74, counted in cents.
  expect([payment.state.descontoR, payment.open.value]).toEqual([0, 25474]);
  payment.formasPagamentos.value = [formOf({ id: "d", nome: "Débito", tipoPagamento: "CARTAO DEBITO" })];
  payment.onFocusFormaPagamento(payment.formasPagamentos.value[0]!);
  payment.state.descontoR = 20;
  payment.processaTecla("descontoR");
  await payment.finalizaPagamento();
  expect([paid, discounts]).toEqual([[234.74], [20]]);
  scope.stop();
});

it("gives the price back to whoever no longer buys on credit, but for a table that was chosen by hand", async () => {
  vi.useFakeTimers({ toFake: ["performance"] });
  setActivePinia(createPinia());
  const prices: Record<string, number> = { "": 69.9, avista: 69.9, aprazo: 94.37 };
  const paid: unknown[] = [];
  // Without tabelaDaForma the table counts as chosen by hand; with it, the sale remembers which
  // table to go back to.
  const choose = async (tabelaPreco: string, tabelaDaForma?: PagamentoProps["tabelaDaForma"]) =>
    void Object.assign(props, { tabelaPreco, tabelaDaForma, subtotal: prices[tabelaPreco] });
  const props = reactive<PagamentoProps>({
    modelValue: true,
    subtotal: 69.9,
    tabelaPreco: "",
    pedidoIds: ["s"],
    pagamentos: [],
    // As the server keeps it, also for a page that is loaded anew.
    aplicaTabelaCallback: (atual) => choose(atual, atual ? { anterior: "", atual } : undefined),
    inserePagamentosCallback: async (forms) => paid.push(...forms.map(({ valor }) => valor)),
  });
  const scope = effectScope();
  const payment = scope.run(() =>
    usePagamento({ props, concluido: vi.fn(), focusForm: vi.fn(), pixPresencial: vi.fn() }),
  )!;
  const method = (id: string, tabelaPreco = "") => formOf({ id, nome: id, tipoPagamento: id, tabelaPreco });
  payment.formasPagamentos.value = [method("DINHEIRO"), method("CREDIARIO", "aprazo")];
  const [cash, credit] = payment.formasPagamentos.value;
  const finish = async (form: typeof cash) => {
    // Each change of price proposes a new amount, and a press within a second of it would be
    // ignored.
    vi.advanceTimersByTime(1500);
    for (const other of [cash!, credit!]) other.valor = other === form ? payment.open.value / 100 : null;
    await payment.finalizaPagamento();
    await nextTick();
  };
  await finish(credit);
  // The press switched the table and stopped there: the new price is shown in the field, and
  // nothing is recorded until the next press.
  expect([props.tabelaPreco, credit!.valor, paid]).toEqual(["aprazo", 94.37, []]);
  // A part that is recorded on credit keeps its price for the rest.
  props.pagamentos = [{ id: "x", formaPagamentoId: "CREDIARIO", situacao: "EFETIVADO", valorPago: 1 }];
  expect(await payment.trocaTabelaPelaForma()).toBe(false);
  await payment.devolveTabela();
  expect(props.tabelaPreco).toBe("aprazo");
  props.pagamentos = [];
  await finish(cash);
  expect([props.tabelaPreco, cash!.valor, paid]).toEqual(["", 69.9, []]);
  // Nor does it stay when nothing is paid at all.
  await finish(credit);
  await payment.devolveTabela();
  expect([props.tabelaPreco, paid]).toEqual(["", []]);
  // Money down stays what it is, and the credit takes the difference, also when the first field is looked at again.
  [cash!.valor, credit!.valor] = [20, 49.9];
  vi.advanceTimersByTime(1500);
  await payment.finalizaPagamento();
  await nextTick();
  payment.onFocusFormaPagamento(cash!);
  // 94.37 - 20 = 74.37. The 20 were typed and not placed, so looking at the field does not refill
  // it.
  expect([cash!.valor, credit!.valor, paid]).toEqual([20, 74.37, []]);
  await payment.devolveTabela();
  await choose("avista");
  await choose("aprazo");
  await nextTick();
  await finish(cash);
  // The table has no tabelaDaForma, so there is nothing to give back, and cash is recorded at
  // 94.37 on the first press.
  expect([props.tabelaPreco, paid]).toEqual(["aprazo", [94.37]]);
  await payment.devolveTabela();
  expect(props.tabelaPreco).toBe("aprazo");
  scope.stop();
  vi.useRealTimers();
});

it("tells what the customer can pay with, his letters and his cashback", async () => {
  setActivePinia(createPinia());
  vi.spyOn(FormaPagamentoService.prototype, "formasPagamentoDisponivelVenda").mockResolvedValue([]);
  vi.spyOn(CorvaneService.prototype, "verificaConexao").mockResolvedValue(false);
  // One object holds both lists, so it fits whichever of the two is asked for.
  const answers = { cartaCreditoList: [{ saldo: 93.1 }], cashbackList: [{ balance: 5.31 }] };
  vi.spyOn(filterService, "call").mockResolvedValue(answers as never);
  const { scope, payment } = begin({ subtotal: 80, pessoaId: "bia", inserePagamentosCallback: vi.fn() });
  payment.start();
  // start() returns before its requests are answered, so the balances are polled for.
  await vi.waitFor(() => expect([payment.credito.value, payment.cashback.value]).toEqual([93.1, 5.31]));
  scope.stop();
  vi.restoreAllMocks();
});
