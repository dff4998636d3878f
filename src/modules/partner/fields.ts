import type { ParceiroJson, PedidoAcompanhamentoJson } from "#schema/parceiro/parceiro_pb.js";
import { type Fields, OF } from "@/core/fields/fields";

/** An accountant, as he says it himself and as companies keep him. */
export const accountantFields = {
  [OF]: "parceiro.Parceiro",
  nome: { caption: "Nome" },
  crc: { caption: "CRC" },
  cpfCnpj: { caption: "CPF ou CNPJ" },
  telefone: { caption: "Telefone" },
  escritorio: { caption: "Escritório" },
  cnpjEscritorio: { caption: "CNPJ do escritório" },
} satisfies Fields<ParceiroJson>;

/** The company that an accountant asks to let him follow. */
export const companyFields = {
  [OF]: "parceiro.PedidoAcompanhamento",
  nome: { caption: "Nome da empresa" },
  cpfCnpj: { caption: "CNPJ ou CPF" },
  email: { caption: "E-mail da empresa" },
} satisfies Fields<PedidoAcompanhamentoJson>;
