/*
 * Prints receipts and duplicates of titles, and turns titles into a receipt that can be edited.
 * The titles come from the page, as its selected rows or through `titlesOfAction`, and whoever
 * asks without any gets a warning instead of a call. Printing runs in one shared work, while
 * making a receipt waits behind the page's load panel and then opens the new receipt by its id.
 */
import type { Ref } from "vue";
import { useRouter } from "vue-router";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { ReciboService as receiptCalls } from "#schema/recibo/recibo_calls.js";
import type { ReciboJson } from "#schema/recibo/recibo_pb.js";
import { $alert, $showMessage, $showReport } from "@/core/dialogs";
import { useWork, type WorkOptions } from "@/core/dialogs/useWork";
import { doneBefore, errorRecord, failingAs } from "@/core/services/errors";
import { OnceKeys } from "@/core/services/once";
import type { ContaService } from "@/modules/titles/shared/ContaService";
import { montaRecibo, personProblem, referenteDasContas } from "./receiptOfTitles";

interface Screen {
  selectedRecords: Ref<ContasJson[]>;
  /** The chosen titles, or the open one. */
  titlesOfAction: () => string[];
  /**
   * Called after a payment without waiting for its end.
   */
  reload: () => unknown;
  /** Works behind the load panel. */
  wait: <Answer>(message: string, step: () => Answer, options?: WorkOptions<Awaited<Answer>>) => Promise<boolean>;
}

/** What is printed of titles: receipts, of one payment or of several titles of one person, and duplicates. */
export function useTitleReceipts(service: ContaService, screen: Screen) {
  const router = useRouter();
  const { selectedRecords, titlesOfAction } = screen;
  const printing = useWork("Recibo");
  const once = new OnceKeys();
  const warn = (title: string, text: string) => void $alert({ title, text, icon: "warning" });

  const print = (paymentId: string | null, ids: string[]) =>
    printing.run(async () => {
      const { dados } = await failingAs("Falha ao gerar recibo: ", () => service.imprimirRecibo(paymentId, ids));
      $showReport("contas_recibo", dados);
    });

  /** Several titles make one receipt only when they belong to one person. */
  function isOnePerson(ids: string[]): boolean {
    // One title alone needs no check. Only selected rows are compared: an id that is not among
    // them is left out of the comparison.
    const problem = ids.length > 1 && personProblem(selectedRecords.value.filter(({ id }) => ids.includes(id!)));
    if (problem) warn(problem.title, problem.text);
    return !problem;
  }

  /** Reports a payment, and offers to print its receipt. */
  function tellPaid(title: string, message: string, paymentId: string | null, ids: string[]): void {
    // Only money that came in gets the offer; after paying a bill the message stands without an
    // action.
    const action = service.tipo === "rec" ? { text: "Imprimir recibo", run: () => print(paymentId, ids) } : undefined;
    $showMessage({ title, message, type: "success", action });
    void screen.reload();
  }

  // Takes the last entry of `pagamentos` as the payment just made. Without any, null goes on and
  // the receipt is asked for by the title alone.
  const paid = ({ id = "", pagamentos = [] }: ContasJson) =>
    tellPaid(
      "Pagamento",
      service.tipo === "rec" ? "Recebimento lançado." : "Pagamento lançado.",
      pagamentos.at(-1)?.id ?? null,
      [id],
    );

  async function imprimeRecibo(pagamentoId: string | null = null) {
    // With several rows selected the receipt covers them all, and `pagamentoId` is dropped.
    if (selectedRecords.value.length > 1) return imprimeReciboConsolidado();
    const ids = titlesOfAction();
    if (!ids.length) return warn("Recibo", "Selecione ou abra uma conta para imprimir o recibo.");
    await print(pagamentoId, ids);
  }

  async function imprimeReciboConsolidado() {
    // A row without an id yields an empty array, which flatMap makes disappear.
    const ids = selectedRecords.value.flatMap(({ id }) => id || []);
    if (!ids.length) return warn("Recibo", "Selecione ao menos uma conta na listagem para imprimir o recibo.");
    if (isOnePerson(ids)) await print(null, ids);
  }

  function validaContasDoRecibo(ids: string[]): boolean {
    if (ids.length) return isOnePerson(ids);
    warn("Recibo", "Selecione ou abra uma conta para o recibo.");
    return false;
  }

  // Gets the printed data first and builds the record from it, so nothing is created when that
  // call fails. Answers the id of the stored receipt.
  async function makeReceipt(pagamentoId: string | null, ids: string[]): Promise<string> {
    const { dados } = await service.imprimirRecibo(pagamentoId, ids);
    const recibo = montaRecibo(dados, service.tipo);
    // An open title need not be among the selected rows; the record of the service stands in for
    // it.
    const titles = ids.map((own) => selectedRecords.value.find((title) => title.id === own) ?? service.record);
    // Fills in the text only where the printed data brought none.
    recibo.referente ||= referenteDasContas(titles, service.tipo);
    if (recibo.referente.trim().length < 2) recibo.referente = "CONTAS";
    // Payment, amount and titles go into the key, so it is tied to what the receipt says and not
    // to the click.
    const key = once.of(pagamentoId ?? "", String(recibo.valor), ...ids);
    const create = service.call(receiptCalls.create, { recibo }, { once: key });
    // What `doneBefore` makes of a failure is read like an answer, so it too must bring a receipt
    // with an id.
    const { recibo: made } = (await create.catch(doneBefore)) as { recibo?: ReciboJson };
    if (!made?.id) throw errorRecord("Recibo criado sem id na resposta");
    return made.id;
  }

  async function criaReciboDasContas(pagamentoId: string | null = null) {
    const ids = titlesOfAction();
    if (!validaContasDoRecibo(ids)) return;
    // Set inside `make`, and read only after `wait` has told that the work succeeded.
    let id = "";
    const make = async () => {
      id = await failingAs("Falha ao criar recibo: ", () => makeReceipt(pagamentoId, ids));
    };
    const done = "Recibo criado. Você pode editar e imprimir no módulo Recibos.";
    // The receipt exists by now, so a navigation that fails is no failure of the work and is
    // ignored.
    if (await screen.wait("Criando recibo...", make, { title: "Recibo", done }))
      await router.push({ path: "/recibo", query: { id } }).catch(() => undefined);
  }

  async function imprimirDuplicata() {
    const ids = titlesOfAction();
    if (!ids.length) return warn("Duplicata", "Selecione ou abra uma conta para imprimir a duplicata.");
    const duplicate = async () => $showReport("contas_duplicata", (await service.imprimirDuplicata(ids)).dados);
    await printing.run(duplicate, { title: "Duplicata" });
  }

  return { tellPaid, paid, imprimeRecibo, imprimeReciboConsolidado, criaReciboDasContas, imprimirDuplicata };
}
