/** A sample team chat with three groups and five conversations of two. */
import type { UserJson } from "#schema/user/user_pb.js";
import type { Context } from "../../core/context.ts";
import { members } from "../../core/notifications.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { messageId } from "../supportcenter/shared/messageId.ts";
import { messagesOf, talksOf } from "./talks.ts";

const MINUTE = 60_000;

/**
 * `who` is a position in the list of people passed to tell, where 0 is the first administrator if
 * the company has one.
 */
type Lines = [who: number, text: string][];

/** The author of a line is the index of the participant. */
const groups: [name: string, icon: string, isForAll: boolean, lines: Lines][] = [
  [
    "Avisos",
    "📣",
    true,
    [
      [0, "Na véspera do feriado fechamos às 16h. @todos"],
      [1, "Combinado!"],
      [2, "Aviso os clientes da rota 3."],
    ],
  ],
  [
    "Entregas",
    "🚚",
    false,
    [
      [1, "O caminhão saiu às 9h10 com 14 pedidos."],
      [2, "O cliente de Contagem pediu para chegar antes das 11h."],
      [1, "Dá tempo, é a segunda parada."],
    ],
  ],
  [
    "Aniversários",
    "🎉",
    false,
    [
      [2, "Sexta tem bolo da Camila, às 15h"],
      [0, "Levo o café"],
    ],
  ],
];
/**
 * Here 0 is the first person of the team and 1 the colleague he talks with, a different one for
 * each entry.
 */
const pairs: Lines[] = [
  [
    [1, "Helena, o fornecedor confirmou o queijo para quinta."],
    [0, "Ótimo, pode lançar a entrada quando chegar."],
    [1, "Combinado. Quer que eu confira o lote antes?"],
  ],
  [
    [0, "Conseguiu falar com o cliente do boleto vencido?"],
    [1, "Falei, ele paga amanhã."],
  ],
  [[1, "Você viu a planilha de metas?"]],
  [
    [0, "Segue o contato da transportadora: (31) 3222-4500"],
    [1, "Obrigado!"],
  ],
  [
    [1, "Pode cobrir o caixa das 12h às 13h?"],
    [0, "Posso sim"],
  ],
];

/**
 * Writes straight to the records. Unlike addMessage this sends no events and lets the messages lie
 * in the past, but the last message and the read marks have to be filled in by hand. `lines` must
 * not be empty.
 */
function tell(context: Context, people: UserJson[], lines: Lines, end: number, more: object, isRead: boolean): void {
  // The lines are four minutes apart and the last falls on `end`: three lines begin twelve minutes
  // earlier and come at 4, 8 and 12 minutes.
  const began = end - lines.length * 4 * MINUTE;
  const at = (time: number) => new Date(time).toISOString();
  const talk = talksOf(context).create({ ...more, createdById: people[0].id, createdAt: at(began) });
  let last: ReturnType<ReturnType<typeof messagesOf>["create"]> | undefined;
  lines.forEach(([who, content], index) => {
    // The remainder keeps the index within the list when there are fewer people than the lines
    // expect.
    const { id, name, avatarLink } = people[who % people.length];
    const time = began + (index + 1) * 4 * MINUTE;
    last = messagesOf(context).create(
      {
        conversationId: talk.id,
        content,
        authorId: id,
        authorName: name,
        authorAvatar: avatarLink,
        createdAt: at(time),
        mentionAll: content.includes("@todos"),
      },
      messageId(time),
    );
  });
  // Everybody but the first person has read to the end. He has too if `isRead` is set; otherwise
  // the whole conversation is unread for him.
  const members = people.map(({ id }, index) => ({
    userId: id,
    joinedAt: at(began),
    readId: isRead || index ? last!.id : "",
    readAt: at(end),
  }));
  talksOf(context).update(
    talk.id!,
    {
      ...talk,
      members,
      lastMessageAt: last!.createdAt,
      lastMessageId: last!.id,
      lastMessageAuthorId: last!.authorId,
      lastMessagePreview: last!.content,
    },
    { version: false },
  );
}

const sample: Sample = (context, size) => {
  // Puts administrators first: if only `b` is one, the difference is 1 and `b` moves ahead.
  const team = members(context).sort(
    (a, b) =>
      Number(b.orgs?.[context.orgId]?.groupId === "admin") - Number(a.orgs?.[context.orgId]?.groupId === "admin"),
  );
  // The groups need several people to look alive, so a smaller team gets no sample chat at all.
  if (size !== "full" || team.length < 4) return;
  const [first, ...others] = team;
  // Closed groups take the first person and up to four others. They end 95, 190 and 285 minutes
  // ago, and only the first is unread for him.
  groups.forEach(([name, icon, isForAll, lines], index) =>
    tell(
      context,
      [first, ...others.slice(0, isForAll ? others.length : 4)],
      lines,
      Date.now() - (index + 1) * 95 * MINUTE,
      { isGroup: true, name, icon, autoAdd: isForAll },
      index > 0,
    ),
  );
  // A team of four has three others and so gets three pairs. The key is built as in openPair, so
  // opening such a colleague finds this conversation. The first and third pairs are left unread.
  pairs.slice(0, others.length).forEach((lines, index) => {
    const other = others[index];
    tell(
      context,
      [first, other],
      lines,
      Date.now() - (index + 1) * 50 * MINUTE,
      { pair: [first.id!, other.id!].sort().join(" ") },
      index !== 0 && index !== 2,
    );
  });
};
export default sample;
