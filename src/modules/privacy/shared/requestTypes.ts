/** What a person may ask about his personal data, after article 18 of the LGPD. */
export const privacyRequestTypes = [
  { value: "acesso", text: "Acesso aos meus dados" },
  { value: "correcao", text: "Correção de dados" },
  { value: "exclusao", text: "Exclusão ou anonimização de dados" },
  { value: "portabilidade", text: "Portabilidade para outro fornecedor" },
  { value: "compartilhamento", text: "Com quem meus dados são compartilhados" },
  { value: "outro", text: "Outra dúvida sobre privacidade" },
];
