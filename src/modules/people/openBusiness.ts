import type { PersonJson } from "#schema/person/person_pb.js";
import { filterService } from "@/core/filters/FilterService";
import { countText } from "@/core/format/numbers";

const kinds = [
  ["pedido", "pessoa.id", "pedido em aberto", "pedidos em aberto"],
  ["os", "pessoa.id", "ordem de serviço em aberto", "ordens de serviço em aberto"],
  ["contasreceber", "pessoaId", "conta a receber", "contas a receber"],
  ["contaspagar", "pessoaId", "conta a pagar", "contas a pagar"],
] as const;

/** What is still open with people who are to be deleted, as far as the user may see it. */
export async function openBusiness(people: readonly PersonJson[]): Promise<string | undefined> {
  const value = people.map(({ id }) => id).join(",");
  const count = async ([module, fieldName, one, many]: (typeof kinds)[number]) => {
    const conditions = [
      { fieldName, operator: "IN", value },
      { fieldName: "situacao", value: "PENDENTE" },
    ] as const;
    const { filteredTotal } = await filterService.fetchFacets({ module, filter: { conditions: [...conditions] } });
    return Number(filteredTotal) ? countText(Number(filteredTotal), one, many) : "";
  };
  const answers = await Promise.allSettled(kinds.map(count));
  const found = answers.flatMap((answer) => (answer.status === "fulfilled" && answer.value ? answer.value : []));
  return found.length
    ? `Atenção: ainda há ${new Intl.ListFormat("pt-BR").format(found)} em nome desta pessoa. A exclusão não cancela nada disso.`
    : undefined;
}
