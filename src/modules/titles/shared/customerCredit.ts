import { CartaCreditoService as letterCalls } from "#schema/cartacredito/carta_credito_calls.js";
import { filterService } from "@/core/filters/FilterService";
import { sum } from "@/core/money/money";

/** What a customer can pay with his letters, such as money that he has sent twice. Those for exchanges pay for these alone. */
export async function customerCredit(pessoaId: string): Promise<number> {
  const conditions = [
    { fieldName: "pessoa.id", value: pessoaId },
    { fieldName: "situacao", value: "ABERTA" },
  ];
  const { cartaCreditoList = [] } = await filterService.call(letterCalls.list, { filter: { conditions } });
  return sum(cartaCreditoList.map(({ soTroca, saldo }) => (soTroca ? 0 : saldo)));
}
