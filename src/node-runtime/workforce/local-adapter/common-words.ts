// Words that say nothing about what a question or a lesson is about.

const wordSet = (words: string): ReadonlySet<string> => new Set(words.trim().split(/\s+/));

/** Of these no other language has many, so they also show that a text is German. */
export const GERMAN_WORDS = wordSet(`
  das dem der die ein eine einen für hoch ist sind und viel wann wer wie wo wir zu ja nein nicht kein keine
  keinen kann können darf dürfen wird werden auf bei mit von ich du sie uns mir dir ihr euch wohin woher
  warum welche welcher welches welchen bist haben habe soll sollen muss müssen aus nach über vor zum zur vom
  oder auch ab wen wem wessen lange oft gibt finde wenn mache machen macht
  viele vielen wieviel wieviele wieso weshalb wozu womit welchem mein meine meinen meinem meiner dein deine
  deinen unser unsere unseren unserem unserer euer eure seine seinen ihre ihren ihrer hatte hatten
  bekomme bekommt bekommen brauche braucht brauchen liegt liegen steht stehen heißt heißen noch schon
  jemand niemand etwas um ob beim ins diese dieser dieses diesen`);

/**
 * Everyday words of a language that are things to ask about in English: "Ich bin", but "Which bin goes out
 * today?" They are left out beside words that only their own language has.
 */
export const AMBIGUOUS_WORDS: readonly (readonly [
  beside: ReadonlySet<string>,
  words: ReadonlySet<string>,
])[] = [
  [GERMAN_WORDS, wordSet('bin den hat man war')],
  [wordSet('où quand combien quel quelle quels quelles qui'), wordSet('son mon ton')],
  [wordSet('cuándo cuando cuántos cuántas dónde donde quién qué cuál'), wordSet('son hay')],
];

const SMALL_WORDS = [
  ...GERMAN_WORDS,
  ...wordSet(`
  a about above after again all also am an and another any anybody anyone anything are as at be
  because been before being below between both but by can cannot could d did do does doing done
  down during each either else ever every everybody everyone everything for from get gets getting go goes going got had has have
  having he her here him his how i if in into is isn it its just like ll m many may me might more
  most much must my no nor not now of off often on once one only onto or other our ours out over
  own per re really s same shall she should so some somebody someone something still such t than
  that the their them then there these they this those through to too under until up us usually ve
  very was we were what when where whether which while who whom whose why will with within without
  would yes you your
  already anywhere currently exactly somewhere
  arent cant didnt doesnt dont hows im isnt ive lets thats theres wasnt whats wheres whos wont

  au aux combien comment de des du elle en est et il ils la le les nous où pour pourquoi quand que
  quel quelle quelles quels qui sont un une vous à oui non ne pas on peut peuvent dans avec
  al cuando cuándo cuanto cuánto cuánta del donde dónde el es los las por qué quién una y sí se puede pueden con para

  je tu moi ma notre votre ce cette quoi où avez avons faut faire heure mettre mets hora tiene heeft
  mes tes ses nos vos leur leurs ces se y puis peux trouver trouve trouvent avoir reste restent chez sur être
  cuántos cuántas cuantos cuantas cuál cuáles quiénes quien está están tengo tienen tenemos mi mis tu
  nuestro nuestra nuestros nuestras

  che chi ha cosa quando quanto quanta quant dove dov perché il lo gli di è sono si della del nel
  quanti quante quale quali mio miei mie nostri nostre ho abbiamo hanno ci dei degli delle nella alla trovo
  quem quando quanto quanta onde por quê são os do da no na um uma
  quantos quantas qual quais tem têm tenho temos meu meus minha minhas nosso nossa nossos nossas estão há ainda
  wie wat wanneer waar waarom hoeveel het een zijn we
  welke mijn onze ons hebben hebt ik wij mag moet bij aan naar voor niet geen nog
  ile gdzie kto kogo komu kiedy co jak jaki jaka jakie który która które dlaczego czy jest są sa się sie mamy mają
  mój moja moje nasz nasza nasze można trzeba nie dla
  hur många finns vem har när är vad var vilken vilka vår våra jag och på från inte hvor hvem hvad hva hvornår når
  hvordan hvorfor hvilken jeg vores
  ne zaman nerede nereden kimde kimin kaç hangi nasıl neden mi mı mu mü var yok için ve bir bu

  кто что кого кому чего когда где куда откуда почему как какой какая какие сколько чей ли и в на с у к по из за для от
  не это мы вы я он она они мне нам есть
  мой моя моё мои наш наша наше наши нас вас был была было были будет будут можно нужно надо ещё уже
  хто що чого коли де куди звідки чому як який яка яке які скільки чий чи є і з зі до від це ми ви він вона вони
  мені мій моє мої наше наші має мають можна треба буде був було були
  πόσο πόσα πόσες πόσοι ποιος ποια ποιο ποιοι ποιες πού που πότε πώς γιατί τι είναι έχει έχουν έχουμε έχω ο η το οι τα
  τον την του της των στο στη στην στον στα και με για από μου μας δεν να θα υπάρχει υπάρχουν μπορώ πρέπει
  איפה מתי מי מה כמה למי של את על עם לא יש אין האם איך למה אני אנחנו הוא היא הם שלי שלנו

  متى أين اين كم كيف لماذا من ما ماذا هل أي هو هي هم نحن أنا انا أنت في على إلى الى عن مع و أو لا
  عدد لدي لديه لدينا عنده عندنا يوجد توجد يمكن هذا هذه

  कब कहाँ कहां कौन क्या क्यों कैसे कैसा कितना कितने कितनी किसके किसका किसकी किसको किसे किस कौनसा है हैं था
  थे थी हूँ हो होता होती होते का के की को में से पर ने और या यह वह ये वे मैं हम आप तुम मेरा हमारा लिए नहीं भी तो
  मेरे मेरी हमारे हमारी पास मिलेगा मिलेगी मिलेंगे सकते चाहिए

  の は が を に で と も や へ から まで より ので のに けど でも だけ など って です でし でしょ でしょう
  ます まし ませ ません ましょ ましょう たい ない なく なかっ たら れば なら いる いま ある あり ありま
  なる なり する すれ して した すか ですか でき できる この その あの どの これ それ あれ どれ ここ そこ
  あそこ どこ いつ だれ なに なぜ いくら いくつ どう どんな どうして いい よい まだ もう ください さん ちゃん こと
  もの とき ため よう という 何 何時 何人 何日 誰 時 私 方 場合

  的 了 是 吗 嗎 呢 吧 在 有 和 与 及 或 我 你 您 他 她 它 我们 我們 你们 你們 他们 他們 这 這 那 这个
  這個 那个 哪 哪里 哪裡 哪儿 哪个 哪個 谁 什么 什麼 什么时候 什麼時候 时候 時候 怎么 怎麼 怎样 如何
  为什么 為什麼 多少 多少钱 多少錢 多久 可以 能 会 會 要 应该 應該 不 没 沒 没有 沒有 也 都 就 还 還 请
  請 请问 把 被 对 對 给 給 从 從 到 以 之 个 個 一个 一個

  언제 어디 어디에 누가 누구 무엇 뭐 얼마 몇 왜 어떻게 언제예요 언제인가요 어디예요 어디인가요 얼마예요 얼마인가요 누구예요
  있어요 있나요 있습니까 있습니다 없어요 이에요 예요 인가요 입니까 입니다 해요 하나요 합니까 합니다 되나요 돼요 가지고 우리

  ที่ ไหน ที่ไหน เท่าไร เท่าไหร่ กี่ อะไร ใคร เมื่อไร เมื่อไหร่ อย่างไร ยังไง ทำไม ไหม หรือ และ กับ ของ ใน
  เป็น คือ มี ได้ ให้ ไป มา จะ ต้อง ควร ครับ ค่ะ คะ นี้ นั้น ผม ฉัน ดิฉัน เรา คุณ เขา ไม่ แล้ว ก็ ว่า จาก
  ถึง โดย ด้วย อยู่ เมื่อ ไหร่`),
];

/** People leave out accents: "Donde estan las llaves?" They don't leave out dots and rings. */
const withoutAccents = (word: string): string =>
  word
    .normalize('NFD')
    .replace(/[\u0300-\u0303]/g, '')
    .normalize('NFC');

export const STOP_WORDS: ReadonlySet<string> = new Set([
  ...SMALL_WORDS,
  ...SMALL_WORDS.map(withoutAccents),
]);

/** How a question may begin */
export const GREETING =
  '[\\s¡]*(?:hello|hi|hey|dear|thanks|thank you|(?:good|have a (?:good|nice)) (?:morning|afternoon|evening|day|night|weekend)|hallo|danke|guten (?:morgen|tag|abend)|gute nacht|bonjour|bonsoir|salut|merci|hola|gracias|buen[oa]s? (?:d[ií]as?|tardes|noches)|ciao|grazie|buongiorno|buonasera|olá|bom dia|boa (?:tarde|noite)|привет|добрый (?:день|вечер)|доброе утро|السلام عليكم|صباح الخير|مساء الخير)(?!\\p{L})';

/**
 * "What day is it closed?" and "Show me the rules", but "When does the day shift start?" and "the show". A phone
 * number is just a number where people write it down.
 */
export const ASKING_PHRASE =
  /\b(?:(?:what|which) da(?:te|y)s?|how (?:far|high|long)|show (?:me|us)|(?:tele)?phone(?= number))\b/gi;

/** Words that say how to answer, not what about. They count in a passage and not in a question. */
export const ASKING_WORDS = wordSet(`
  bye goodbye ok okay thx
  hallo danke geht kannst könnt könntest bonjour salut merci beaucoup hola gracias ciao grazie привет здравствуйте спасибо
  مرحبا أهلا شكرا नमस्ते धन्यवाद こんにちは ありがとう 你好 您好 谢谢 謝謝 안녕하세요 감사합니다 สวัสดี ขอบคุณ
  tun faire fais hacer hago hacemos faccio facciamo fazer faço doen göra gjøre gøre
  делать делаем сделать робити robić zrobić yapmalı करें करना करूँ نفعل أفعل 办 辦 怎麼辦

  allowed answer ask asking brief describe detail details draft explain give happen happens hello help hey hi idea info
  information know let list
  located make need needed needs outline please policy prepare procedure provide question
  remind rule rules say says seen sorry stored summarise summarize summary supposed tell thank
  thanks time use using vesk want wonder wondering write`);

/** "Where can I find the toner?" is about the toner, but "What if I find something?" about finding. */
export const HELPING_WORDS = wordSet(`
  find found held hold look looks place put
  findet lieu statt`);

/**
 * An answer may have another word for these: "The toner is on the shelf" answers "Where do we keep the toner?" And
 * "We are open Mon–Fri" is also about Tuesday.
 */
export const REPLACEABLE_WORDS = `
  bring call care collect come date day deal handle keep left long name next number pick reach responsible right
  monday tuesday wednesday thursday friday saturday sunday weekday weekend
  show start take today tomorrow week nummer telefonnummer numéro número numero номер телефон
  heute morgen aujourd hui demain hoy mañana oggi domani beginnt kommt kommen empieza empiezan começa inizia commence`;
