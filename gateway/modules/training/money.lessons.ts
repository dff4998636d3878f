/*
 * Lessons on receiving, paying and checking the bank statement, as data that lessons.ts completes
 * with the addresses of the videos it finds.
 */
import type { LessonModule } from "./lessons.ts";

/**
 * A lesson's id is also the name of its video: "financeiro.pagar" gets a `videoUrl` only if
 * public/aulas has financeiro.pagar.webm. Renaming an id therefore detaches the video as well as
 * the users' answers, and the test then fails on the file that belongs to no lesson.
 */
const module: LessonModule = {
  code: "financeiro",
  title: "Financeiro",
  order: 70,
  lessons: [
    {
      id: "financeiro.receber",
      title: "Dar baixa no que um cliente pagou",
      summary: "A conta sai das pendentes e o dinheiro entra na conta de caixa ou banco.",
      instructions: [
        'Em "Atrasadas" e "Vencem nesta semana", veja o que está para receber.',
        'Abra a conta e clique em "Receber".',
        "Confira a data, o valor e a conta em que o dinheiro entrou e confirme.",
      ],
      route: "/contas-receber",
      permission: "financeiro.contas_receber.consulta",
    },
    {
      id: "financeiro.pagar",
      title: "Lançar uma conta a pagar",
      summary: "Com as contas lançadas, o sistema avisa antes do vencimento e mostra o que falta no mês.",
      instructions: [
        'Clique em "Incluir" e informe o fornecedor, o valor e o vencimento.',
        "Escolha o plano de contas: é ele que separa as despesas nos relatórios.",
        'Salve. No dia do pagamento, abra a conta e clique em "Pagar".',
      ],
      route: "/contas-pagar",
      permission: "financeiro.contas_pagar.cria",
    },
    {
      id: "financeiro.conciliar",
      title: "Conferir o extrato do banco",
      summary: "O sistema compara o extrato com os lançamentos e sugere o par de cada linha.",
      instructions: [
        "Escolha a conta do banco.",
        'Clique em "Importar extrato" e escolha o arquivo OFX que o banco fornece.',
        "Confirme os pares sugeridos e lance o que ainda não estava no sistema.",
      ],
      route: "/conciliacao",
      permission: "financeiro.conciliacao.consulta",
    },
  ],
};
/**
 * The video address is added to a copy of the lesson, so the objects exported here stay as
 * written.
 */
export default module;
