/** Words whose accents the names in the schema leave out. */
const words: Readonly<Record<string, string>> = {
  acessorios: "acessórios", acrescimo: "acréscimo", agencia: "agência", aliquota: "alíquota",
  aniversario: "aniversário", apos: "após", ate: "até", autorizacao: "autorização", cartao: "cartão", cnpj: "CNPJ",
  cobranca: "cobrança", codigo: "código", comissao: "comissão", competencia: "competência", composicao: "composição",
  condicao: "condição", convenio: "convênio", conversao: "conversão", cotacao: "cotação", cpf: "CPF",
  credito: "crédito", debito: "débito", descricao: "descrição", devolucao: "devolução", emissao: "emissão",
  endereco: "endereço", especie: "espécie", funcao: "função", horario: "horário", icms: "ICMS",
  identificacao: "identificação", inicio: "início", inscricao: "inscrição", ipi: "IPI", lancamento: "lançamento",
  localizacao: "localização", logistica: "logística", maxima: "máxima", maximo: "máximo", media: "média",
  medico: "médico", mes: "mês", minima: "mínima", minimo: "mínimo", municipio: "município", ncm: "NCM", nfe: "NF-e",
  numeracao: "numeração", numero: "número", observacao: "observação", observacoes: "observações", operacao: "operação",
  padrao: "padrão", periodo: "período", pix: "Pix", pos: "após", preco: "preço", previsao: "previsão",
  producao: "produção", proxima: "próxima", proximo: "próximo", razao: "razão", reducao: "redução",
  referencia: "referência", relatorio: "relatório", responsavel: "responsável", serie: "série", servico: "serviço",
  servicos: "serviços", situacao: "situação", tecnico: "técnico", transcricao: "transcrição", tributacao: "tributação",
  ultima: "última", ultimo: "último", unitario: "unitário", user: "usuário", usuario: "usuário", validos: "válidos", veiculo: "veículo",
  versao: "versão",
};

/**
 * The name of a field as people would read it, where no table tells its caption: "quantidadeMinima" is read as "Quantidade
 * mínima". Keys that are no names, such as ids and what users wrote themselves, stay as they are.
 */
export function fieldPhrase(field: string): string {
  if (!/^[a-z]+([A-Z][a-z]*|\d{1,3}(?![a-z\d]))*$/.test(field)) return field;
  const parts = field.replace(/(.)(?:Ids?|Nome)$/, "$1").split(/(?=[A-Z])|_|(?<=\D)(?=\d)/).filter(Boolean).map((part) => part.toLowerCase());
  const phrase = parts.map((part) => (Object.hasOwn(words, part) ? words[part] : part)).join(" ");
  return phrase.charAt(0).toUpperCase() + phrase.slice(1);
}
