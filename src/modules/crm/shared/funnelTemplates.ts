/** Ready-made funnels, to begin with. Plain data, for both sides. */
export interface PipelineTemplate {
  name: string;
  /**
   * One of the keys of `pipelineTemplateCategories` except "all". The type is a plain string, so
   * the compiler does not notice a misspelt key.
   */
  category: string;
  description: string;
  /**
   * In funnel order, which is the order of the text they are parsed from. The probability is a
   * whole percentage; in the templates below it rises from stage to stage and stays between 5 and
   * 90, since won and lost are outcomes of a deal and not stages.
   */
  stages: { name: string; probability: number }[];
  /**
   * Objects rather than plain strings, so that a reason has a `name` just as a stage has. The
   * order is that of the text.
   */
  lossReasons: { name: string }[];
}

/**
 * No template bears the category "all": it stands for the whole list, and comparing it with
 * `category` would find nothing. The other eight keys have two templates each, in the same order
 * as here.
 */
export const pipelineTemplateCategories = [
  { key: "all", label: "Todos", icon: "ri-apps-line" },
  { key: "vendas", label: "Vendas", icon: "ri-shopping-bag-3-line" },
  { key: "tecnologia", label: "Tecnologia", icon: "ri-code-s-slash-line" },
  { key: "imoveis", label: "Imóveis", icon: "ri-building-2-line" },
  { key: "servicos", label: "Serviços", icon: "ri-briefcase-line" },
  { key: "saude", label: "Saúde", icon: "ri-heart-pulse-line" },
  { key: "educacao", label: "Educação", icon: "ri-graduation-cap-line" },
  { key: "financeiro", label: "Financeiro", icon: "ri-bank-line" },
  { key: "industria", label: "Indústria", icon: "ri-tools-line" },
];

/** "Contato 10; Proposta 50" */
const stages = (text: string) =>
  text.split("; ").map((entry) => {
    // The first group is greedy and the number is tied to the end, so a name may hold spaces:
    // "Demonstração marcada 20" gives "Demonstração marcada" and "20". The skipped first element
    // is the whole match. An entry without a number at its end matches nothing, and taking null
    // apart throws; as the templates are built when the module loads, the import itself would then
    // fail.
    const [, name, probability] = /^(.*) (\d+)$/.exec(entry)!;
    // The group holds text; without `Number` the probability would be "10" and not 10, against the
    // interface.
    return { name, probability: Number(probability) };
  });
/**
 * Splits at a semicolon followed by one space, as `stages` does, but expects no number: "Prazo;
 * Preço; Projeto adiado" gives three objects. A comma within a reason is kept. An empty text would
 * give one reason with an empty name, not an empty list.
 */
const reasons = (text: string) => text.split("; ").map((name) => ({ name }));

/**
 * Built once, when the module loads, so `stages` and `reasons` have to stand above it: they are
 * constants and cannot be called before their own line has run. In `stages: stages(...)` the first
 * is the member and the second the parser. A new template needs a category key from the list above
 * and stages written as name, space, number. Nothing here has an id, so the name tells the
 * templates of a category apart.
 */
export const pipelineTemplates: PipelineTemplate[] = [
  {
    category: "vendas",
    name: "Vendas para empresas",
    description: "Do primeiro contato ao pedido, com visita e proposta.",
    stages: stages("Contato 10; Qualificação 25; Visita 40; Proposta 60; Negociação 80"),
    lossReasons: reasons("Preço; Comprou do concorrente; Sem orçamento; Não respondeu"),
  },
  {
    category: "vendas",
    name: "Atacado e revenda",
    description: "Novos revendedores, da ficha cadastral ao primeiro pedido.",
    stages: stages("Interessado 10; Cadastro 30; Amostra enviada 50; Tabela apresentada 70"),
    lossReasons: reasons("Pedido mínimo; Prazo de pagamento; Já tem fornecedor"),
  },
  {
    category: "tecnologia",
    name: "Software por assinatura",
    description: "Demonstração, teste e assinatura.",
    stages: stages("Lead 5; Demonstração marcada 20; Em teste 45; Proposta 65; Contrato 90"),
    lossReasons: reasons("Falta uma função; Preço; Ficou com o sistema atual; Não usou o teste"),
  },
  {
    category: "tecnologia",
    name: "Projetos sob medida",
    description: "Levantamento, escopo e aprovação de projetos.",
    stages: stages("Briefing 15; Escopo 35; Estimativa 55; Aprovação 80"),
    lossReasons: reasons("Prazo; Preço; Projeto adiado"),
  },
  {
    category: "imoveis",
    name: "Venda de imóveis",
    description: "Do interesse à escritura.",
    stages: stages("Interesse 5; Visita 20; Proposta 50; Documentação 75; Financiamento 85"),
    lossReasons: reasons("Crédito negado; Comprou outro imóvel; Localização; Preço"),
  },
  {
    category: "imoveis",
    name: "Locação",
    description: "Visita, análise de cadastro e contrato.",
    stages: stages("Interesse 10; Visita 30; Análise de cadastro 60; Contrato 90"),
    lossReasons: reasons("Cadastro reprovado; Sem garantia; Alugou outro imóvel"),
  },
  {
    category: "servicos",
    name: "Prestação de serviços",
    description: "Pedido, visita técnica, orçamento e início.",
    stages: stages("Pedido recebido 15; Visita técnica 35; Orçamento enviado 55; Aprovação 85"),
    lossReasons: reasons("Preço; Prazo; Fez por conta própria"),
  },
  {
    category: "servicos",
    name: "Eventos",
    description: "Da consulta de data ao contrato assinado.",
    stages: stages("Consulta de data 10; Degustação 40; Proposta 60; Reserva 85"),
    lossReasons: reasons("Data ocupada; Preço; Evento cancelado"),
  },
  {
    category: "saude",
    name: "Tratamentos",
    description: "Avaliação, plano de tratamento e início.",
    stages: stages("Primeiro contato 10; Avaliação marcada 30; Plano apresentado 60; Aprovado 90"),
    lossReasons: reasons("Valor; Convênio não cobre; Desistiu do tratamento"),
  },
  {
    category: "saude",
    name: "Planos para empresas",
    description: "Convênios e check-ups de equipes.",
    stages: stages("Contato com RH 10; Proposta 40; Reunião 60; Contrato 85"),
    lossReasons: reasons("Já tem convênio; Preço; Poucos funcionários"),
  },
  {
    category: "educacao",
    name: "Matrículas",
    description: "Do interesse no curso à matrícula paga.",
    stages: stages("Interessado 10; Visita à escola 30; Aula experimental 50; Reserva de vaga 80"),
    lossReasons: reasons("Mensalidade; Distância; Horário; Escolheu outra escola"),
  },
  {
    category: "educacao",
    name: "Treinamentos para empresas",
    description: "Turmas fechadas, do diagnóstico à agenda.",
    stages: stages("Diagnóstico 15; Programa 40; Proposta 60; Agenda 85"),
    lossReasons: reasons("Sem verba; Adiado; Treinou internamente"),
  },
  {
    category: "financeiro",
    name: "Crédito",
    description: "Simulação, documentos e análise.",
    stages: stages("Simulação 15; Documentos 40; Análise 65; Formalização 90"),
    lossReasons: reasons("Crédito negado; Taxa; Documentação incompleta"),
  },
  {
    category: "financeiro",
    name: "Seguros",
    description: "Cotação, comparação e apólice.",
    stages: stages("Cotação 20; Comparação 45; Vistoria 70; Emissão 90"),
    lossReasons: reasons("Preço; Renovou com a seguradora atual; Risco recusado"),
  },
  {
    category: "industria",
    name: "Fornecimento industrial",
    description: "Homologação, amostra e contrato de fornecimento.",
    stages: stages("Prospecção 5; Amostra 25; Homologação 50; Cotação 70; Contrato 90"),
    lossReasons: reasons("Reprovado na homologação; Preço; Capacidade; Prazo de entrega"),
  },
  {
    category: "industria",
    name: "Máquinas e equipamentos",
    description: "Projeto, proposta técnica e pedido.",
    stages: stages("Consulta 10; Projeto 30; Proposta técnica 50; Proposta comercial 70; Pedido 90"),
    lossReasons: reasons("Investimento adiado; Preço; Especificação"),
  },
];
