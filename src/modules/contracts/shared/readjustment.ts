/** By how much a contract's prices rise, and when: its plan, with what the contract has of its own. */
import type { ContractReadjustmentJson } from "#schema/pedido/contract_pb.js";
import type {
  ContratoRefJson,
  IndiceJson,
  ReadjustmentPlanJson,
  TipoReajusteJson,
} from "#schema/readjustmentplan/readjustmentplan_pb.js";

interface EffectiveReadjustment {
  type: TipoReajusteJson | undefined;
  value: number;
  intervalMonths: number;
  noticeDays: number;
  indice: IndiceJson | undefined;
  adicional: number;
  teto: number;
}

export function effectiveReadjustment(
  plan: ReadjustmentPlanJson | null | undefined,
  own: ContractReadjustmentJson = {},
): EffectiveReadjustment | undefined {
  if (!plan || plan.situacao === "SITUACAO_INATIVO") return undefined;
  const hasOwn = own.type && own.type !== "TIPO_REAJUSTE_UNSPECIFIED";
  return {
    type: hasOwn ? own.type : plan.tipo,
    value: Number((hasOwn ? own.value : plan.valor) ?? 0),
    intervalMonths: own.intervalMonths || plan.intervaloMeses || 12,
    noticeDays: own.noticeDays || plan.diasAviso || 0,
    indice: plan.indice,
    adicional: Number(plan.adicional ?? 0),
    teto: Number(plan.teto ?? 0),
  };
}

/** Equal for the same contract, however it was picked. */
export const contractKey = ({ personId = "", number = "" }: ContratoRefJson): string => `${personId}|${number}`;

/** Whether the plan passes the contract by, though it may be the one that the contract names: it has a list of its own, or excludes it. */
export function isLeftOut(plan: ReadjustmentPlanJson, contract: ContratoRefJson): boolean {
  const isIn = (list: readonly ContratoRefJson[] = []) =>
    list.some((one) => contractKey(one) === contractKey(contract));
  return isIn(plan.excluidos) || (plan.abrangencia === "ABRANGENCIA_MANUAL" && !isIn(plan.contratos));
}
