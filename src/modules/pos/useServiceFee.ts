/** The service fee of tables: guests are told it before, and may refuse it. */
import { computed } from "vue";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { fromCents, percentOf, toCents } from "@/core/money/money";
import { orTell } from "@/modules/orders/shared/orTell";
import { asksForFee, dueFee, feeMembers, toggledFee } from "@/modules/orders/shared/serviceFee";
import { imprimirComanda } from "./printRoll";
import type { Pdv } from "./usePdv";

const USUAL_FEE = 10;

export function useServiceFee(pdv: Pdv) {
  const { service, sale, sales, form } = pdv;
  const consumptionControlConfig = computed(() => sales.value?.consumo);
  const control = computed(() => sale.value.consumptionControl);

  const feeOf = (percent: number) => fromCents(percentOf(toCents(sale.value.valorSubtotal), percent));

  /** The percentage that the sale will still get by itself when it is paid, and that its guests are told before. */
  const taxaDevida = computed(() => dueFee(sale.value, consumptionControlConfig.value));

  async function applyFee(members: PedidoJson, isRefused = false) {
    const { acrescimoPercentual, acrescimoFixo, acrescimoValor, consumptionControl } = service.record;
    Object.assign(service.record, members, { consumptionControl: { ...consumptionControl, semTaxa: isRefused } });
    await orTell("Taxa de serviço", pdv.salvarPedido).catch((failure: unknown) => {
      Object.assign(service.record, { acrescimoPercentual, acrescimoFixo, acrescimoValor, consumptionControl });
      throw failure;
    });
  }
  /** Takes the typed service fee; 0 means that the guests refused it. */
  function aplicaAcrescimo(value: number, isPercent?: boolean) {
    if (control.value?.number) service.record.consumptionControl = { ...control.value, semTaxa: !value };
    return form.aplicaAcrescimo(value, isPercent);
  }
  const applyDueFee = async () =>
    void (taxaDevida.value && (await pdv.settled()) && (await applyFee(feeMembers(sale.value, taxaDevida.value))));

  const temTaxa = computed(() => asksForFee(sale.value) || taxaDevida.value > 0);
  async function toggleTaxaServico(on = !temTaxa.value) {
    const { id } = sale.value;
    if (on === temTaxa.value || !id) return;
    const percent = Number(consumptionControlConfig.value?.defaultServiceFeePercent ?? 0);
    const members = toggledFee(sale.value, on, percent > 0 ? percent : USUAL_FEE);
    await applyFee(members, !on).catch(() => undefined);
  }

  /** The paper that the guests get holds what they will pay. */
  async function imprimeComanda() {
    await applyDueFee().then(
      () => imprimirComanda(service),
      () => undefined,
    );
  }

  /** The payment dialog asks for what the sale holds, so the fee is stored before it opens. */
  async function fecharVenda() {
    // Reload first: a colleague may have added items a moment ago.
    if (control.value?.number && sale.value.id && pdv.vendaAberta.value && (await pdv.settled()))
      await service.atualizaEtapaEHistorico().catch(() => undefined);
    try {
      await applyDueFee();
    } catch {
      return;
    }
    await pdv.fecharVenda();
  }

  return { feeOf, taxaDevida, temTaxa, toggleTaxaServico, aplicaAcrescimo, imprimeComanda, fecharVenda };
}
