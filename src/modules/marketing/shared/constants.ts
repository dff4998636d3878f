/** Variables of creatives and subjects; the server fills them in for each recipient. */
export const campaignTemplateVariables = [
  { token: "{{nome}}", hint: "Nome do cadastro — razão social, no caso de empresa" },
  { token: "{{contato}}", hint: "Nome da pessoa de contato do cadastro" },
  { token: "{{fantasia}}", hint: "Nome fantasia do cadastro" },
  { token: "{{email}}", hint: "E-mail do contato" },
  { token: "{{telefone}}", hint: "Telefone do contato" },
  { token: "{{remetente}}", hint: "Quem assina — nome do remetente da campanha" },
  { token: "{{empresa}}", hint: "Nome da sua empresa" },
  { token: "{{cidade}}", hint: "Cidade do contato" },
].map(({ token, hint }) => ({ label: token, value: token, hint }));
