/** Ready-made journeys, to begin from. */
import type { StepConfiguration } from "../shared/automationSteps";

export const categories = [
  { key: "all", label: "Todos", icon: "ri-apps-line" },
  { key: "onboarding", label: "Onboarding", icon: "ri-hand-heart-line" },
  { key: "marketing", label: "Marketing", icon: "ri-megaphone-line" },
  { key: "engajamento", label: "Engajamento", icon: "ri-heart-line" },
  { key: "transacional", label: "Transacional", icon: "ri-exchange-line" },
  { key: "eventos", label: "Eventos", icon: "ri-calendar-event-line" },
  { key: "integracao", label: "Integração", icon: "ri-plug-line" },
];
export const categoryLabel = (key: string): string => categories.find((category) => category.key === key)?.label ?? key;

export interface AutomationTemplate {
  id: string;
  name: string;
  description: string;
  category: string;
  icon: string;
  steps: { type: string; configuration: StepConfiguration }[];
}

const mail = (subject: string, text: string) => ({ type: "EMAIL", configuration: { subject, text } });
const whatsapp = (text: string) => ({ type: "WHATSAPP", configuration: { text } });
const wait = (days: number) => ({ type: "WAIT", configuration: { days } });

export const automationTemplates: readonly AutomationTemplate[] = [
  {
    id: "boas-vindas",
    name: "Boas-vindas",
    category: "onboarding",
    icon: "ri-hand-heart-line",
    description: "Um e-mail no primeiro dia e uma conversa três dias depois.",
    steps: [
      mail("Que bom ter você, {{nome}}", "Olá, {{nome}}!\n\nObrigado por escolher a {{empresa}}. Conte com a gente."),
      wait(3),
      whatsapp("Oi, {{nome}}! Aqui é da {{empresa}}. Ficou alguma dúvida?"),
    ],
  },
  {
    id: "oferta",
    name: "Oferta com lembrete",
    category: "marketing",
    icon: "ri-price-tag-3-line",
    description: "A oferta por e-mail e um lembrete antes de acabar.",
    steps: [
      mail("Uma oferta para você, {{nome}}", "Olá, {{nome}}!\n\nPreparamos uma condição especial para esta semana."),
      wait(5),
      whatsapp("{{nome}}, a oferta da {{empresa}} acaba amanhã."),
    ],
  },
  {
    id: "saudade",
    name: "Trazer de volta",
    category: "engajamento",
    icon: "ri-refresh-line",
    description: "Para quem não compra há tempo.",
    steps: [
      mail("Sentimos sua falta, {{nome}}", "Faz tempo que você não aparece. Temos novidades esperando."),
      wait(7),
      { type: "SMS", configuration: { text: "{{empresa}}: temos uma surpresa para a sua próxima visita." } },
    ],
  },
  {
    id: "pos-venda",
    name: "Depois da compra",
    category: "transacional",
    icon: "ri-shopping-bag-line",
    description: "Agradece e pergunta se deu tudo certo.",
    steps: [
      mail("Obrigado pela compra, {{nome}}", "Sua compra significa muito para nós."),
      wait(7),
      whatsapp("Oi, {{nome}}! Deu tudo certo com a sua compra?"),
    ],
  },
  {
    id: "aviso-sistema",
    name: "Avisar outro sistema",
    category: "integracao",
    icon: "ri-global-line",
    description: "Envia a mensagem e chama um endereço seu.",
    steps: [
      mail("Novidades da {{empresa}}", "Olá, {{nome}}!\n\nEscreva aqui a sua mensagem."),
      { type: "WEBHOOK", configuration: { url: "" } },
    ],
  },
];
