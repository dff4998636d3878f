import { formataDinheiro } from "@/core/format/numbers";

/** What a sale asks for is known by the sale: a note that somebody types without one reminds nobody of what its customer owes. */
export const owedNowhere = (owed: number, customer = ""): string =>
  `Esta nota não vem de uma venda, e não lança o que ${customer || "o cliente"} deve (${formataDinheiro(owed)}): ` +
  "inclua a conta em Contas a receber, ou emita a nota pela venda.";
