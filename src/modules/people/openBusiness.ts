import { CartaCreditoService as letterCalls } from "#schema/cartacredito/carta_credito_calls.js";
import { CashbackService as cashbackCalls } from "#schema/contacashback/conta_cashback_calls.js";
import { ConvenioService as agreementCalls } from "#schema/convenio/convenio_calls.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import { filterService } from "@/core/filters/FilterService";
import { countText, formataDinheiro } from "@/core/format/numbers";
import { startOf, today } from "@/core/money/days";
import { sum } from "@/core/money/money";

const kinds = [
  ["pedido", "pessoa.id", "pedido em aberto", "pedidos em aberto"],
  ["os", "pessoa.id", "ordem de serviço em aberto", "ordens de serviço em aberto"],
  ["contasreceber", "pessoaId", "conta a receber", "contas a receber"],
  ["contaspagar", "pessoaId", "conta a pagar", "contas a pagar"],
] as const;

/** Recurring documents: they go on, and are charged again. */
const lasting = [
  ["contrato", "contrato em andamento", "contratos em andamento"],
  ["carteirinha", "carteirinha válida", "carteirinhas válidas"],
] as const;

/** What is still open with people who are to be deleted, as far as the user may see it. */
export async function openBusiness(people: readonly PersonJson[]): Promise<string | undefined> {
  const value = people.map(({ id }) => id).join(",");
  const theirs = (fieldName: string): FilterConditionJson => ({ fieldName, operator: "IN", value });
  const counted = async (module: string, conditions: FilterConditionJson[], one: string, many: string) => {
    const { filteredTotal } = await filterService.fetchFacets({ module, filter: { conditions } });
    return Number(filteredTotal) ? countText(Number(filteredTotal), one, many) : "";
  };
  const count = ([module, fieldName, one, many]: (typeof kinds)[number]) =>
    counted(module, [theirs(fieldName), { fieldName: "situacao", value: "PENDENTE" }], one, many);
  const going = ([module, one, many]: (typeof lasting)[number]) => {
    const conditions: FilterConditionJson[] = [
      theirs("pessoa.id"),
      { fieldName: "situacao", operator: "IN", value: "PENDENTE,FECHADO" },
      { fieldName: "contract.status", value: "CONTRACT_STATUS_ACTIVE" },
      { fieldName: "contract.recurrenceDueDate", operator: "GTE", value: startOf(today()) },
      { fieldName: "contract.recurrenceCreatedId", operator: "NULL" },
    ];
    return counted(module, conditions, one, many);
  };
  /** What the company owes them. */
  const credit = async () => {
    const conditions = [theirs("pessoa.id"), { fieldName: "situacao", value: "ABERTA" }];
    const { cartaCreditoList = [] } = await filterService.call(letterCalls.list, { filter: { conditions } });
    const left = formataDinheiro(sum(cartaCreditoList.map(({ saldo }) => saldo)));
    const words = countText(cartaCreditoList.length, "carta de crédito", "cartas de crédito");
    return cartaCreditoList.length ? `${words} com ${left} a gastar` : "";
  };
  const cashback = async () => {
    const filter = { conditions: [theirs("personId")] };
    const { cashbackList = [] } = await filterService.call(cashbackCalls.list, { filter });
    const left = sum(cashbackList.flatMap(({ balance, pending }) => [balance, pending]));
    return left ? `${formataDinheiro(left)} de cashback` : "";
  };
  const agreements = async () => {
    const filter = { conditions: [theirs("pessoaId")] };
    const { convenioList = [] } = await filterService.call(agreementCalls.list, { filter });
    return convenioList.length ? countText(convenioList.length, "convênio de frota", "convênios de frota") : "";
  };
  const answers = await Promise.allSettled([
    ...kinds.map(count),
    ...lasting.map(going),
    credit(),
    cashback(),
    agreements(),
  ]);
  const found = answers.flatMap((answer) => (answer.status === "fulfilled" && answer.value ? answer.value : []));
  return found.length
    ? `Atenção: ainda há ${new Intl.ListFormat("pt-BR").format(found)} em nome desta pessoa. A exclusão não cancela nada disso.`
    : undefined;
}
