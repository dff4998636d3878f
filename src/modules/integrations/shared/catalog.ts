/** The providers that a company can connect. Both sides read this list: the screens, and the gateway that plays them. */
import type {
  AuthOptionJson,
  AvailableIntegrationJson,
  IntegrationConnectionFieldJson,
  ProviderJson,
} from "#schema/integrations/integrations_pb.js";
import type { CategoryName } from "./integrationEnums.ts";

/** How people connect: with a key of their own, an identifier with its secret, by signing in there, or by a phone. */
type Way = "key" | "pair" | "consent" | "phone";

/**
 * A short local name for one input of a provider's connect form. The helpers below build these,
 * and the rows list them under connectionFields.
 */
type Field = IntegrationConnectionFieldJson;
/**
 * What a row may add to its catalogue entry. The four omitted names already have a fixed position
 * in the row, or come from the group it stands in, so an extra cannot contradict them; anything
 * else of an entry, such as authOptions, modules or connectionFields, may be given.
 */
type Extras = Omit<AvailableIntegrationJson, "service" | "name" | "category" | "description">;

/**
 * Builds a plain text input. Whatever is in more is spread last, so it adds settings such as
 * required, placeholder or binding and would also win over the key, label and type set here. For
 * example, text("port", "Porta", { defaultValue: "587" }) gives a text field with the key "port"
 * that starts out as 587. Default values are strings, also where they hold a number.
 */
const text = (key: string, label: string, more: Field = {}): Field => ({
  key,
  label,
  type: "INTEGRATION_CONNECTION_FIELD_TYPE_TEXT",
  ...more,
});
/**
 * Works like text but marks the value as a URL. It serves values that are whole addresses, such as
 * the base_url of an AI provider; a bare host name, as in the SMTP row, is declared with text
 * instead.
 */
const address = (key: string, label: string, more: Field = {}): Field => ({
  key,
  label,
  type: "INTEGRATION_CONNECTION_FIELD_TYPE_URL",
  ...more,
});
/**
 * Builds a list to choose from in which each value is also its own label: "gpt-5" becomes { label:
 * "gpt-5", value: "gpt-5" }. Options that need a separate label have to be passed through more,
 * which replaces the generated list. An empty values array gives a field with no options, as in
 * the hqrental row.
 */
const choice = (key: string, label: string, values: string[], more: Field = {}): Field => ({
  key,
  label,
  type: "INTEGRATION_CONNECTION_FIELD_TYPE_COMBOBOX",
  options: values.map((value) => ({ label: value, value })),
  ...more,
});

/** An AI: its address takes conversations in the form that most of them share. */
const ai = (url: string, ...models: string[]): Extras => ({
  modules: ["Textos", "Leitura de documentos", "Assistente"],
  credentialInstructions:
    'Crie uma chave de API no painel do provedor, em "API keys", e cole-a aqui. O uso é cobrado por ele, na sua conta.',
  connectionFields: [
    choice("model", "Modelo", models, {
      required: true,
      defaultValue: models[0],
      helpText: "Quem responde. Modelos maiores escrevem melhor e custam mais.",
    }),
    address("base_url", "Endereço", {
      required: true,
      defaultValue: url,
      helpText: "Mude somente se a sua empresa usa um endereço próprio.",
    }),
  ],
});

/**
 * Extras shared by payment providers that offer a live and a test token. Both options use the
 * bearer way and differ in key and labels, and preferred marks the live one. It is a function for
 * two reasons: each provider gets objects of its own, so changing one entry leaves the others
 * alone, and ways, which is declared further down, is read only when the rows call card(), by
 * which time it exists.
 */
const card = (): Extras => ({
  modules: ["Vendas", "Cobrança"],
  authOptions: [
    {
      key: "token",
      label: "Produção",
      ...ways.key,
      primaryFieldLabel: "Token de acesso",
      paymentPublicKeyLabel: "Chave pública",
      preferred: true,
    },
    {
      key: "token-sandbox",
      label: "Homologação",
      ...ways.key,
      primaryFieldLabel: "Token de acesso de teste",
      paymentPublicKeyLabel: "Chave pública de teste",
    },
  ],
});

/**
 * Translates the way named in a row into the authentication settings of its entry. It is spread at
 * two levels: into the entry itself and into single authOptions. "phone" adds nothing, so such an
 * entry has no authentication type of its own. This must stay above rows, which reads it while the
 * module loads; placed below, that access would throw a ReferenceError.
 */
const ways: Record<Way, AuthOptionJson> = {
  key: { authenticationType: "AUTHENTICATION_TYPE_BEARER" },
  pair: { authenticationType: "AUTHENTICATION_TYPE_BASIC" },
  consent: { authenticationType: "AUTHENTICATION_TYPE_OAUTH2", oauth2Type: "OAUTH2_TYPE_AUTHORIZATION_CODE" },
  phone: {},
};

/** `Lowercase<string>` makes the compiler infer each key as a literal type. */
type Row = [service: Lowercase<string>, name: string, way: Way, description: string, extras?: Extras];

/**
 * The catalogue's source, grouped by category. The order of groups and rows is the order of
 * providerCatalog. Keys must be unique across all groups, not just within one, because the lookup
 * map keeps a single entry per key, and they must be lowercase, because lookups lowercase what
 * they are given. Using satisfies checks each row against Row yet keeps the literal keys, from
 * which ProviderKey is derived; a plain type annotation would widen them to lowercase strings in
 * general.
 */
const rows = {
  COMMUNICATION: [
    [
      "velquor",
      "WhatsApp (QR Code)",
      "phone",
      "Conecta o WhatsApp que já está no celular da empresa, lendo um código.",
    ],
    [
      "whatsapp",
      "WhatsApp Business",
      "key",
      "O WhatsApp oficial da Meta, com modelos aprovados e sem celular ligado.",
      {
        connectionFields: [
          text("phone_number_id", "Identificador do número", { required: true }),
          text("business_account_id", "Identificador da conta (WABA)", { required: true }),
        ],
        credentialInstructions:
          "No painel da Meta, em WhatsApp > Configuração da API, copie o token permanente e os dois identificadores.",
      },
    ],
    [
      "smtp",
      "E-mail próprio (SMTP)",
      "pair",
      "Envia os e-mails pelo endereço da empresa.",
      {
        authOptions: [
          {
            key: "smtp",
            label: "Usuário e senha",
            ...ways.pair,
            primaryFieldLabel: "Usuário",
            secretFieldLabel: "Senha",
            secretRequired: true,
          },
        ],
        connectionFields: [
          text("host", "Servidor", {
            required: true,
            placeholder: "smtp.suaempresa.com.br",
            binding: { target: "providerInfo.configSmtp.host" },
          }),
          text("port", "Porta", {
            required: true,
            defaultValue: "587",
            binding: { target: "providerInfo.configSmtp.port" },
          }),
        ],
      },
    ],
    ["resend", "Resend", "key", "Envio de e-mails com acompanhamento."],
    ["sendgrid", "SendGrid", "key", "Envio de e-mails em grande quantidade."],
    [
      "mailgun",
      "Mailgun",
      "key",
      "Envio de e-mails por API.",
      { connectionFields: [text("domain", "Domínio de envio", { required: true })] },
    ],
    [
      "twilio",
      "Twilio",
      "pair",
      "Envio de SMS para celulares.",
      { connectionFields: [text("from", "Número de envio", { required: true })] },
    ],
    ["telegram", "Telegram", "key", "Atende clientes por um robô do Telegram."],
    [
      "voip",
      "Linha telefônica (VoIP)",
      "pair",
      "As ligações tocam no atendimento, e a equipe liga pelo navegador.",
      {
        authOptions: [
          {
            key: "sip",
            label: "Usuário e senha",
            ...ways.pair,
            primaryFieldLabel: "Ramal",
            secretFieldLabel: "Senha",
            secretRequired: true,
          },
        ],
        connectionFields: [
          text("number", "Número da linha", { required: true }),
          text("host", "Servidor da operadora", { required: true, placeholder: "sip.operadora.com.br" }),
        ],
      },
    ],
    [
      "slack",
      "Slack",
      "consent",
      "Avisa em um canal da equipe quando um cliente espera por atendimento.",
      {
        connectionFields: [
          text("channel", "Canal", {
            placeholder: "#suporte",
            helpText: 'Vazio: o canal que está em "Configurações", "Módulos".',
          }),
        ],
      },
    ],
  ],
  PAYMENT: [
    ["mercadopago", "Mercado Pago", "key", "Cartão, Pix e boleto nas vendas e na loja.", card()],
    ["asaas", "Asaas", "key", "Cobranças por boleto, Pix e cartão.", card()],
    ["pagarme", "Pagar.me", "key", "Cartão e Pix com divisão de recebimentos.", card()],
    ["stripe", "Stripe", "key", "Cartões do Brasil e do exterior.", card()],
    ["cielo", "Cielo", "pair", "Cartões de crédito e débito."],
    ["rede", "Rede", "pair", "Cartões de crédito e débito."],
    ["efipay", "Efí Pay", "pair", "Pix e boletos com certificado próprio.", { modules: ["Cobrança", "Pix"] }],
    ["gerencianet", "Gerencianet", "pair", "Pix e boletos com certificado próprio.", { modules: ["Cobrança", "Pix"] }],
    ["infinitepay", "InfinitePay", "key", "Pagamento por link e aproximação."],
    ["nupay", "NuPay", "pair", "Pagamento pelo aplicativo do banco."],
    ["paghiper", "PagHiper", "key", "Boletos e Pix."],
    ["brazilpays", "BrazilPays", "key", "Cartão e Pix."],
    ["transfeera", "Transfeera", "pair", "Pagamentos e recebimentos em lote."],
  ],
  ANTIFRAUD: [
    ["clearsale", "ClearSale", "pair", "Análise de risco das vendas da loja."],
    ["konduto", "Konduto", "key", "Análise de risco pela navegação do comprador."],
    ["riskified", "Riskified", "pair", "Análise de risco com garantia."],
    ["signifyd", "Signifyd", "key", "Análise de risco com garantia."],
  ],
  BANKING: [
    ["bb", "Banco do Brasil", "pair", "Boletos, Pix e extrato."],
    ["bradesco", "Bradesco", "pair", "Boletos, Pix e extrato."],
    ["itau", "Itaú", "pair", "Boletos, Pix e extrato."],
    ["inter", "Banco Inter", "pair", "Boletos, Pix e extrato."],
    ["sicredi", "Sicredi", "pair", "Boletos e Pix."],
    ["sicoob", "Sicoob", "pair", "Boletos e Pix."],
    ["c6bank", "C6 Bank", "pair", "Boletos e Pix."],
    ["bancocora", "Cora", "pair", "Boletos e extrato."],
  ],
  MARKETPLACE: [
    ["mercadolivre", "Mercado Livre", "consent", "Publica anúncios, leva o estoque e traz os pedidos."],
    ["shopee", "Shopee", "consent", "Anúncios e pedidos da Shopee."],
    ["magalu", "Magalu", "consent", "Anúncios e pedidos do Magalu."],
    ["amazon", "Amazon", "consent", "Anúncios e pedidos da Amazon."],
    ["americanas", "Americanas", "key", "Anúncios e pedidos da Americanas."],
    ["casasbahia", "Casas Bahia", "key", "Anúncios e pedidos das Casas Bahia."],
  ],
  ECOMMERCE: [
    ["shopify", "Shopify", "key", "Produtos e pedidos da sua loja."],
    ["woocommerce", "WooCommerce", "pair", "Produtos e pedidos da sua loja."],
    ["vtex", "VTEX", "pair", "Produtos e pedidos da sua loja."],
    ["magento", "Magento", "key", "Produtos e pedidos da sua loja."],
    ["lojaintegrada", "Loja Integrada", "key", "Produtos e pedidos da sua loja."],
    ["bling", "Bling", "consent", "Produtos e pedidos do outro sistema."],
  ],
  CRM: [
    ["hubspot", "HubSpot", "key", "Registra atendimentos e clientes no seu CRM."],
    ["pipedrive", "Pipedrive", "key", "Registra atendimentos e negócios."],
    ["rdcrm", "RD Station CRM", "key", "Registra atendimentos e negócios."],
    ["rdstation", "RD Station Marketing", "consent", "Leva contatos para campanhas."],
    [
      "salesforce",
      "Salesforce",
      "consent",
      "Registra atendimentos e negócios.",
      {
        authOptions: [
          {
            key: "own-app",
            label: "Aplicativo próprio",
            ...ways.consent,
            primaryFieldLabel: "Chave do aplicativo",
            secretFieldLabel: "Segredo do aplicativo",
            secretRequired: true,
          },
        ],
      },
    ],
    ["apollo", "Apollo", "key", "Procura empresas e contatos."],
  ],
  SOCIAL: [
    ["instagram", "Instagram", "consent", "Publica posts e atende por mensagem direta."],
    ["facebook", "Facebook", "consent", "Publica nas páginas da empresa."],
    ["linkedin", "LinkedIn", "consent", "Publica no perfil ou na página da empresa."],
    ["tiktok", "TikTok", "consent", "Publica vídeos."],
    ["threads", "Threads", "consent", "Publica posts."],
    ["x", "X", "consent", "Publica posts no antigo Twitter."],
    ["pinterest", "Pinterest", "consent", "Publica pins."],
    ["youtube", "YouTube", "consent", "Publica vídeos."],
  ],
  ADS: [
    ["metaads", "Meta Ads", "consent", "Anúncios no Facebook e no Instagram."],
    ["googleads", "Google Ads", "consent", "Anúncios na busca."],
    ["linkedinad", "LinkedIn Ads", "consent", "Anúncios para empresas."],
    ["tiktokads", "TikTok Ads", "consent", "Anúncios em vídeo."],
  ],
  CLOUD_STORAGE: [
    ["googledrive", "Google Drive", "consent", "Abre e guarda arquivos no seu drive."],
    ["onedrive", "OneDrive", "consent", "Abre e guarda arquivos no seu drive."],
    ["dropbox", "Dropbox", "consent", "Abre e guarda arquivos no seu drive."],
  ],
  CLOUD: [
    ["cloudflare", "Cloudflare", "key", "Configura sozinho o domínio da sua loja."],
    ["googlecalendar", "Google Agenda", "consent", "Leva os compromissos para a sua agenda."],
    ["googleplaces", "Google Places", "key", "Completa endereços e avaliações."],
  ],
  MONITORING: [
    [
      "googleanalytics",
      "Google Analytics",
      "consent",
      "Mede as visitas da loja.",
      { connectionFields: [text("measurement_id", "ID de medição", { placeholder: "G-XXXXXXXXXX" })] },
    ],
    [
      "metapixel",
      "Pixel da Meta",
      "consent",
      "Mede o resultado dos anúncios na loja.",
      { connectionFields: [text("pixel_id", "ID do pixel")] },
    ],
    [
      "hikvision",
      "Hikvision",
      "pair",
      "Câmeras e controle de acesso.",
      { connectionFields: [address("base_url", "Endereço do equipamento", { required: true })] },
    ],
  ],
  STOCK_IMAGES: [
    ["pexels", "Pexels", "key", "Fotos e vídeos livres para posts e produtos."],
    ["unsplash", "Unsplash", "key", "Fotos livres para posts e produtos."],
    ["pixabay", "Pixabay", "key", "Fotos e vídeos livres para posts e produtos."],
  ],
  DESIGN: [["canva", "Canva", "consent", "Leva as suas artes para os posts."]],
  FISCAL: [["nuvemfiscal", "Nuvem Fiscal", "pair", "Emissão de notas de serviço."]],
  ACCOUNTING: [
    ["contaazul", "Conta Azul", "consent", "Leva lançamentos para a contabilidade."],
    ["fortes", "Fortes", "pair", "Leva notas e lançamentos para a contabilidade."],
  ],
  LOGISTICS: [
    [
      "correios",
      "Correios",
      "pair",
      "Frete, etiquetas e rastreio.",
      { connectionFields: [text("contract", "Contrato"), text("post_card", "Cartão de postagem")] },
    ],
  ],
  RENTAL: [
    [
      "hqrental",
      "HQ Rental",
      "pair",
      "Traz as reservas de veículos.",
      {
        connectionFields: [
          { ...choice("api_url", "Região", [], { required: true, binding: { target: "endpoint.authUrl" } }) },
        ],
      },
    ],
  ],
  AI: [
    [
      "openai",
      "OpenAI",
      "key",
      "Textos, leitura de documentos e o assistente.",
      ai("https://api.openai.com/v1", "gpt-5-mini", "gpt-5"),
    ],
    [
      "anthropic",
      "Anthropic",
      "key",
      "Textos, leitura de documentos e o assistente.",
      ai("https://api.anthropic.com/v1", "claude-sonnet-4-5", "claude-haiku-4-5"),
    ],
    [
      "gemini",
      "Gemini",
      "key",
      "Textos, leitura de documentos e o assistente.",
      ai("https://generativelanguage.googleapis.com/v1beta/openai", "gemini-2.5-flash", "gemini-2.5-pro"),
    ],
    [
      "mistral",
      "Mistral",
      "key",
      "Textos e o assistente.",
      ai("https://api.mistral.ai/v1", "mistral-small-latest", "mistral-large-latest"),
    ],
    [
      "deepseek",
      "DeepSeek",
      "key",
      "Textos e o assistente.",
      ai("https://api.deepseek.com/v1", "deepseek-chat", "deepseek-reasoner"),
    ],
    ["xai", "xAI", "key", "Textos e o assistente.", ai("https://api.x.ai/v1", "grok-4", "grok-3-mini")],
    [
      "moonshot",
      "Moonshot",
      "key",
      "Textos e o assistente.",
      ai("https://api.moonshot.ai/v1", "kimi-k2-turbo-preview", "kimi-latest"),
    ],
    ["zai", "Z.ai", "key", "Textos e o assistente.", ai("https://api.z.ai/api/paas/v4", "glm-4.6", "glm-4.5-air")],
  ],
} satisfies Partial<Record<CategoryName, Row[]>>;

/** Each provider by its key. */
export type ProviderKey = (typeof rows)[keyof typeof rows][number][0];

/**
 * Exceptions to the rule in providerOf, for enum names with an underscore inside. Upper-casing
 * "googleanalytics" would give PROVIDER_GOOGLEANALYTICS, while the name listed here is
 * PROVIDER_GOOGLE_ANALYTICS. A new provider needs a line here whenever its enum name is more than
 * its key in capitals.
 */
const providerNames: Record<string, ProviderJson> = {
  googleanalytics: "PROVIDER_GOOGLE_ANALYTICS",
  metapixel: "PROVIDER_META_PIXEL",
};

/**
 * Looks among the exceptions first and otherwise builds the name: "mercadopago" becomes
 * PROVIDER_MERCADOPAGO. The cast means that the compiler does not check whether the enum has that
 * name, so a new row has to be compared with the schema by hand. The key is used as it comes,
 * without trimming or lowercasing; "MetaPixel" would miss its exception and become
 * PROVIDER_METAPIXEL.
 */
export const providerOf = (service: string): ProviderJson =>
  providerNames[service] ?? (`PROVIDER_${service.toUpperCase()}` as ProviderJson);

/**
 * Brings a service name into the form of the catalogue's keys: " WhatsApp " becomes "whatsapp".
 * Null and undefined become an empty string and other values are turned into text, so callers may
 * pass a raw value without checking it first.
 */
export const serviceKey = (service?: unknown): string =>
  String(service ?? "")
    .trim()
    .toLowerCase();

/**
 * Turns the rows into flat entries. The "smtp" row under COMMUNICATION becomes provider
 * PROVIDER_SMTP, category PROVIDER_CATEGORY_COMMUNICATION and the basic authentication type of
 * "pair", followed by its own authOptions and connectionFields. The order of the spreads matters:
 * extras come last, so a row can override what its way has set. A row without extras spreads
 * undefined, which adds nothing. The copy is shallow, so nested lists are the very objects that
 * stand in rows.
 */
export const providerCatalog: AvailableIntegrationJson[] = Object.entries<Row[]>(rows).flatMap(([category, list]) =>
  list.map(([service, name, way, description, extras]): AvailableIntegrationJson => ({
    service,
    name,
    description,
    provider: providerOf(service),
    category: `PROVIDER_CATEGORY_${category as CategoryName}`,
    ...ways[way],
    ...extras,
  })),
);

/**
 * Built once while the module loads, so an entry pushed to providerCatalog later would not be
 * found through it. With two entries of the same key the later one would win. The map holds the
 * same objects as the list, so a change to an entry shows in both.
 */
const byService = new Map(providerCatalog.map((entry) => [entry.service!, entry]));

/**
 * Finds an entry whatever the case or the spaces around the name, and gives undefined for a
 * service that the catalogue does not hold. Callers have to allow for that: providerLabel then
 * shows the service as it was given, and isSecretField goes by the field's key alone. The entry is
 * shared and not copied, so treat it as read-only.
 */
export const catalogEntry = (service?: unknown): AvailableIntegrationJson | undefined =>
  byService.get(serviceKey(service));

/** Models that read no pictures. */
const blind = new Set([
  "deepseek-chat",
  "deepseek-reasoner",
  "grok-3-mini",
  "kimi-k2-turbo-preview",
  "glm-4.6",
  "glm-4.5-air",
]);

/** Whether a model of an AI provider can do what a function asks. All of them write; none makes pictures, sound or video. */
export const canModel = (model: string, functionType = "text"): boolean =>
  functionType === "text" || (functionType === "image_with_text" && !blind.has(model));

/** The name by which people know the provider. */
export const providerLabel = (service = ""): string => catalogEntry(service)?.name ?? service;

/** Fields whose value nobody may read again, also those that no catalogue names. */
export const isSecretField = (service: string, key: string): boolean =>
  catalogEntry(service)?.connectionFields?.some(
    (field) => field.key === key && field.type === "INTEGRATION_CONNECTION_FIELD_TYPE_SECRET",
  ) || /token|secret|password|senha|api_?key|private/i.test(key);
