/**
 * Every channel of the realtime hub. The client subscribes and the gateway publishes by these names, so a
 * channel that is missing here exists on neither side.
 */
interface ChannelRule {
  /** Open to pages without a staff session. Its parameters must include a secret that only the visitor knows. */
  public?: true;
  /** Tells subscribers who joins and leaves. */
  presence?: true;
  /** Channel on which joins and leaves are announced to the company's staff. */
  announcedOn?: string;
  /** Permissions of which staff need one; without any, every user of the company may listen. */
  permission?: string;
}

const conversations = "atendimento.conversa.consulta";

const rules = {
  /** Notices of one user: `org`, `user`. */
  notifications: {},
  /** The groups of users, or their permissions, have changed. */
  permissions: {},
  /** The company's settings were saved: `org`. */
  settings: {},
  approvals: {},
  /** A sales document was changed by somebody: `org`. It names documents that public pages open, so only their readers hear it. */
  orders: {
    permission: [
      "vendas.pedido.consulta vendas.os.consulta vendas.orcamento.consulta vendas.contrato.consulta",
      "vendas.carrinho.consulta vendas.autorizacao.consulta vendas.rentcar.consulta vendas.carteirinha.consulta",
      "vendas.pdv.consulta vendas.mesa.consulta logistica.carregamento.consulta logistica.entrega.consulta",
    ].join(" "),
  },
  /** A ticket waits for a machine with access to the printers: `org`. */
  printing: { permission: "vendas.pdv.consulta" },
  "job-export": {},
  "campaign-dispatch": {},
  /** Fill-ups as they happen, with plate, attendant and amount: for those who may open the pages that show them. */
  forecourt: {
    permission:
      "posto.abastecimento.consulta posto.pista.consulta posto.comando.consulta posto.comando.preco vendas.pedido.consulta",
  },
  /** News of the internal chat for one of its participants: `org`, `user`. */
  "team-chat": {},
  supportcenter: { permission: conversations },
  /** Events for one operator, such as a ringing conversation: `org`, `user`. */
  "supportcenter-operator": { permission: conversations },
  "supportcenter-operators": { permission: conversations },
  "supportcenter-operators-presence": { presence: true, permission: conversations },
  /** Visitors who come and go, without the staff: `org`. */
  "supportcenter-visitors-presence": { presence: true, permission: conversations },
  /** One visitor's own conversation: `org`, `visitor`, the secret that only his browser knows. */
  "supportcenter-visitor": { public: true, announcedOn: "supportcenter-visitors-presence" },
  /** The simulated outside telephones: `pass`, a secret of their page. */
  "played-telephone": { public: true },
  /** Deals that were moved, won or lost: `org`. */
  crm: { permission: "crm.deal.consulta" },
  /** What the assistant writes to one user: `org`, `user`. */
  "ai-chat": {},
  /** Payment of one order, followed by its buyer: `org`, `pedidoId`. */
  checkout: { public: true },
} satisfies Record<string, ChannelRule>;

export type ChannelName = keyof typeof rules;

/** Parameters of a channel. Staff channels always have `org`; `user` may only be the subscriber's own id. */
export type ChannelParams = Record<string, string>;

/** A channel with its parameters in one text, the way the hub knows it. */
export type ChannelAddress = `${ChannelName}:${string}`;

export const channelRule = (name: ChannelName): ChannelRule => rules[name];

export function channelAddress(name: ChannelName, params: ChannelParams = {}): ChannelAddress {
  const parts = Object.keys(params)
    .sort()
    .map((key) => `${encodeURIComponent(key)}=${encodeURIComponent(params[key])}`);
  return `${name}:${parts.join(",")}`;
}

/** The parts of an address, or nothing when it names no channel or is not written as `channelAddress` writes it. */
export function readChannelAddress(address: string): { name: ChannelName; params: ChannelParams } | undefined {
  const colon = address.indexOf(":");
  const name = address.slice(0, colon) as ChannelName;
  if (!Object.hasOwn(rules, name)) return undefined;
  try {
    const pairs = address
      .slice(colon + 1)
      .split(",")
      .filter(Boolean);
    const params = Object.fromEntries(pairs.map((pair) => pair.split("=").map(decodeURIComponent)));
    return channelAddress(name, params) === address ? { name, params } : undefined;
  } catch {
    return undefined;
  }
}
