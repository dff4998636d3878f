import type { RuleEntry } from "@/core/kit/form/validation";

/** What titles and their payments must say before they are sent. */
export const validations = {
  pessoaNome: [{ required: true, message: "Pessoa é obrigatório" }],
  pagamentoFormaPagamentoNome: [{ required: true, message: "Forma Pagamento é obrigatório" }],
  pagamentoDataHora: [{ required: true, message: "Data/Hora do pagamento é obrigatório" }],
  pagamentoValor: [{ required: true, message: "Valor do pagamento é obrigatório" }],
  vencimento: [{ required: true, message: "Vencimento é obrigatório" }],
  descricao: [
    { required: true, message: "Descrição é obrigatório" },
    { min: 5, max: 120, message: "Descrição deve ter entre 5 e 120 caracteres" },
  ],
  motivoCancelamento: [
    { required: true, message: "Motivo de cancelamento é obrigatório se a situação for CANCELADA" },
    { min: 15, max: 120, message: "Motivo de cancelamento deve ter entre 15 e 120 caracteres" },
  ],
  valor: [{ required: true, message: "Valor é obrigatório" }],
  obs: [{ min: 5, max: 220, message: "Observação deve ter entre 5 e 220 caracteres" }],
} satisfies Record<string, RuleEntry[]>;
