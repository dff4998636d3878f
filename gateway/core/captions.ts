/** What people call a field, for all that the gateway tells them about it. */
import type { DescField, DescMessage } from "@bufbuild/protobuf";
import { captions } from "#schema/captions.ts";
import { fieldCaption } from "../../src/core/crud/fieldCaptions.ts";

/** Fields of requests, and of records that no form of ours shows. */
const others: Readonly<Record<string, string>> = {
  account: "Conta", acrescimoValor: "Acréscimo", actionUrl: "Endereço do botão", address: "Endereço", agency: "Agência",
  aliqIcmsCalcDif: "Alíquota do ICMS para o diferencial (%)", amount: "Valor", analysisWindowDays: "Período analisado (dias)", area: "Área",
  bankName: "Banco", batchCode: "Lote", body: "Texto", brand: "Bandeira", campaignId: "Campanha", cardBrand: "Bandeira",
  cardExpirationDate: "Validade do cartão", cardName: "Nome no cartão", cardNumber: "Número do cartão", cep: "CEP", cfop: "CFOP", city: "Cidade",
  clientDataJson: "Resposta do aparelho", codigoCest: "CEST", codigoEan: "Código de barras", codigoIbge: "Código do IBGE",
  cofinsAliquota: "Alíquota da Cofins (%)", color: "Cor", commission: "Comissão (%)", complement: "Complemento", confirmerName: "Quem recebeu",
  connectionTimeout: "Espera pela conexão", content: "Texto", contractNumber: "Contrato", cost: "Custo", coverageDays: "Cobertura (dias)", cst: "CST",
  currentSequence: "Número atual", currentSystem: "Sistema atual", dailySalesQuantity: "Meta de vendas por dia",
  dailyValueGoal: "Meta de valor por dia", date: "Data", days: "Dias", defaultValue: "Valor padrão", deliveryDays: "Prazo de entrega (dias)",
  descontoPercentual: "Desconto (%)", descontoValor: "Desconto", deviceId: "Aparelho", diasGarantia: "Garantia (dias)", digits: "Dígitos",
  discountValue: "Desconto", displayName: "Nome", docNumber: "Documento", domain: "Domínio", employees: "Funcionários", endBairro: "Bairro",
  endCep: "CEP", endCidade: "Cidade", endComplemento: "Complemento", endEndereco: "Endereço", endNumero: "Número", endUf: "UF",
  entityType: "Cadastro", extraQuantity: "Quantidade a mais", feedback: "Opinião", fields: "Datas", fileName: "Nome do arquivo",
  fileString: "Arquivo", fullDescription: "Descrição completa", goal: "Objetivo", goodQuantity: "Quantidade boa", holderName: "Nome no cartão",
  horas100Minutos: "Horas extras de 100% (minutos)", horas50Minutos: "Horas extras de 50% (minutos)", host: "Endereço na rede", hostname: "Domínio",
  icmsAliquota: "Alíquota do ICMS (%)", icmsCst: "CST do ICMS", ie: "Inscrição estadual", installments: "Parcelas", instruction: "Instrução",
  intervalDays: "Dias entre as cobranças", intervaloMinutos: "Intervalo (minutos)", key: "Chave", label: "Nome", laborCost: "Mão de obra",
  landingPage: "Página de entrada", lastFourDigits: "Final do cartão", leadTimeDays: "Prazo de entrega (dias)", lostQuantity: "Quantidade perdida",
  machineId: "Aparelho", maxBillings: "Máximo de cobranças", maxConnections: "Máximo de conexões", maxInstallments: "Máximo de parcelas",
  mediaId: "Imagem", message: "Mensagem", metaDescription: "Descrição para buscadores", metaTitle: "Título para buscadores", module: "Tela",
  modulo: "Tela", month: "Mês", monthlyBudget: "Orçamento por mês", monthlySalesQuantity: "Meta de vendas por mês",
  monthlyValueGoal: "Meta de valor por mês", months: "Meses", neighborhood: "Bairro", newPassword: "Nova senha", nome2: "Nome fantasia",
  note: "Observação", noturnoMinutos: "Horas noturnas (minutos)", opcao: "Opção", orderNumber: "Pedido de compra", orgId: "Empresa",
  password: "Senha", paymentTerms: "Condições de pagamento", percentual: "Percentual (%)", personCpfCnpj: "CPF/CNPJ", phone: "Telefone",
  pisAliquota: "Alíquota do PIS (%)", plate: "Placa", port: "Porta", prefix: "Prefixo", price: "Preço", producedQuantity: "Quantidade produzida",
  productId: "Produto", productName: "Produto", produtoNome: "Produto", promotionalPrice: "Preço promocional", providerId: "Fornecedor das imagens",
  publicKey: "Chave do aparelho", query: "Busca", ramoAtividade: "Ramo de atividade", reasonHint: "Dica para quem revisa", recordId: "Registro",
  recordLabel: "Registro", reducaoBase: "Redução da base (%)", referrer: "Origem da visita", region: "Região",
  repeatedNewPassword: "Nova senha, repetida", reportName: "Relatório", requestType: "Tipo do pedido", reservedBy: "Reservada por", rntc: "RNTC",
  segment: "Ramo de atividade", serialNumber: "Nº de série", servicoNome: "Serviço", shortDescription: "Descrição curta",
  signupSurface: "Origem do cadastro", sku: "SKU", slug: "Endereço na loja", stAliquota: "Alíquota do ICMS-ST (%)",
  startDays: "Dias até a primeira cobrança", startNumber: "Número inicial", state: "UF", stMva: "MVA do ICMS-ST (%)",
  stReducaoBase: "Redução da base do ICMS-ST (%)", subject: "Assunto", surface: "Lugar do aceite", targetNumber: "Para a mesa", taxaAdm: "Taxa (%)",
  taxaAntecipacao: "Antecipação (%)", taxaValorFixo: "Taxa fixa", text: "Texto", token: "Código de acesso", toNumber: "Para a mesa",
  transpEndereco: "Endereço da transportadora", transpMunicipio: "Cidade da transportadora", transpNome: "Transportadora",
  transpUf: "UF da transportadora", transpVeicPlaca: "Placa do veículo", transpVeicRntc: "RNTC", transpVeicUf: "UF do veículo", uf: "UF",
  unit: "Unidade", unitCost: "Custo unitário", unitPrice: "Preço unitário", url: "Endereço", usageLimit: "Limite de usos",
  usageLimitPerCustomer: "Limite de usos por cliente", username: "Usuário", utmCampaign: "Campanha", utmContent: "Conteúdo da campanha",
  utmMedium: "Meio da campanha", utmSource: "Origem da campanha", utmTerm: "Termo da campanha", valorFrete: "Frete", valorLiquido: "Valor líquido",
  valorOutrasDespesas: "Outras despesas", valorSeguro: "Seguro", value: "Valor", vendorEmail: "E-mail do fornecedor", version: "Versão",
  videoUrl: "Endereço do vídeo", weeklySalesQuantity: "Meta de vendas por semana", weeklyValueGoal: "Meta de valor por semana", whatsapp: "WhatsApp",
  zipCode: "CEP",
};

/** By the table of fields of its record; a request also speaks of the record for which it asks. */
export const captionOf = ({ parent, jsonName }: DescField, record?: DescMessage): string =>
  captions[parent.typeName]?.[jsonName] ?? (record && captions[record.typeName]?.[jsonName]) ?? others[jsonName] ?? fieldCaption(jsonName);
