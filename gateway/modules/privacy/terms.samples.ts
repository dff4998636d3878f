import type { TermJson } from "#schema/privacy/privacy_pb.js";
import { sendMail } from "../../core/outbox.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { unsubscribePath } from "./shared/subscriptions.ts";
import { publishTerm, termsInForce } from "./shared/terms.ts";

const DAY = 24 * 60 * 60 * 1000;

const texts: TermJson[] = [
  {
    slug: "termos-de-uso",
    version: "1.0",
    title: "Termos de uso",
    content: `
<p>Estes termos valem entre a empresa que contrata o sistema e quem o fornece. Ao criar uma conta ou entrar em uma empresa, você concorda com eles.</p>
<h3>1. Sua conta</h3>
<p>A conta é pessoal. Guarde a senha, não a divida com colegas e avise o administrador da empresa se achar que outra pessoa a conhece. O que for feito com a sua conta fica registrado em seu nome.</p>
<h3>2. Os dados da empresa</h3>
<p>Tudo o que a empresa registra continua sendo dela. Ela pode exportar os seus dados a qualquer momento, também depois de cancelar o contrato, por 90 dias.</p>
<h3>3. Documentos fiscais</h3>
<p>O sistema transmite os documentos com as informações que a empresa preencheu. Conferir tributação, valores e prazos cabe à empresa e ao seu contador.</p>
<h3>4. Uso correto</h3>
<p>Não é permitido usar o sistema para atos ilegais, tentar entrar em dados de outras empresas ou sobrecarregar o serviço de propósito.</p>
<h3>5. Disponibilidade</h3>
<p>Manutenções planejadas são avisadas com dois dias de antecedência e feitas fora do horário comercial.</p>
<h3>6. Mudanças nestes termos</h3>
<p>Quando os termos mudam, você recebe um resumo do que é novo e tem 15 dias para ler e aceitar a nova versão.</p>`.trim(),
  },
  {
    slug: "politica-de-privacidade",
    version: "1.0",
    title: "Política de privacidade",
    content: `
<p>Aqui está que dados pessoais o sistema guarda sobre você, para quê, e o que você pode pedir, conforme a Lei Geral de Proteção de Dados (LGPD).</p>
<h3>1. Que dados guardamos</h3>
<ul>
<li>Da sua conta: nome, e-mail, telefone e foto.</li>
<li>Do seu acesso: data, endereço IP e aparelho de cada entrada.</li>
<li>Do seu trabalho: quem incluiu ou alterou cada registro, e quando.</li>
</ul>
<h3>2. Para que servem</h3>
<p>Para você entrar com segurança, para a empresa saber quem fez o quê, e para cumprir obrigações fiscais. Não vendemos dados nem os usamos para anúncios.</p>
<h3>3. Por quanto tempo</h3>
<p>Enquanto a conta existir. Registros ligados a documentos fiscais ficam pelo prazo que a lei exige.</p>
<h3>4. Seus direitos</h3>
<p>Você pode pedir acesso, correção, portabilidade ou exclusão dos seus dados em "Privacidade e termos", no menu da sua conta. Respondemos em até 15 dias.</p>`.trim(),
  },
  {
    slug: "novidades-por-email",
    version: "1.0",
    title: "Novidades por e-mail",
    optional: true,
    content:
      "<p>Uma vez por mês, um e-mail com o que mudou no sistema e dicas de uso. Você pode retirar este consentimento quando quiser, aqui mesmo ou pelo link no fim de cada mensagem.</p>",
  },
];

const sample: Sample = (context, size) => {
  // The texts are shared by all companies, so only the first one creates them.
  if (!termsInForce(context).length)
    for (const text of texts) publishTerm(context, text, new Date(Date.now() - 400 * DAY));
  if (size !== "full") return;
  const reader = "marina.prado@correio.example";
  sendMail(context, {
    to: reader,
    subject: "Queijos da Canastra chegaram",
    text: "Olá, Marina.\n\nRecebemos nesta semana queijos curados de quatro produtores da Serra da Canastra. Venha provar no balcão.\n\nVocê recebe esta mensagem porque é cliente do Empório Serra Azul.",
    action: { text: "Não quero mais receber estes e-mails", path: unsubscribePath(context, reader) },
  });
};
export default sample;
export const demoOnly = true;
