// A GGUF model of one tiny layer with random weights. It knows nothing, but the real runtime loads it,
// applies its chat template and keeps it to a grammar.

const WIDTH = 32;
const ALIGNMENT = 32;
const FIRST_BYTE = 4;
const TYPE = { uint32: 4, int32: 5, float32: 6, text: 8, list: 9 };
const TOKEN = { unknown: 2, control: 3, byte: 6 };
const CHAT_TEMPLATE =
  "{% for message in messages %}{{ '<|im_start|>' + message['role'] + '\\n' + message['content'] + '<|im_end|>\\n' }}{% endfor %}{% if add_generation_prompt %}{{ '<|im_start|>assistant\\n' }}{% endif %}";

const uint32 = (value: number): Buffer => Buffer.from(new Uint32Array([value]).buffer);
const uint64 = (value: number): Buffer => Buffer.from(new BigUint64Array([BigInt(value)]).buffer);
const float32 = (value: number): Buffer => Buffer.from(new Float32Array([value]).buffer);
const text = (value: string): Buffer =>
  Buffer.concat([uint64(Buffer.byteLength(value)), Buffer.from(value)]);
const list = (type: number, entries: readonly Buffer[]): Buffer =>
  Buffer.concat([uint32(type), uint64(entries.length), ...entries]);
const entry = (name: string, type: number, value: Buffer): Buffer =>
  Buffer.concat([text(name), uint32(type), value]);

export function tinyModel(): Buffer {
  const hex = (byte: number): string => byte.toString(16).toUpperCase().padStart(2, '0');
  const tokens: (readonly [string, number])[] = [
    ['<unk>', TOKEN.unknown],
    ['<s>', TOKEN.control],
    ['<|im_end|>', TOKEN.control],
    ['<|im_start|>', TOKEN.control],
    ...Array.from({ length: 256 }, (_, byte) => [`<0x${hex(byte)}>`, TOKEN.byte] as const),
    ['▁', 1],
  ];
  const sizes = {
    'llama.context_length': 4096,
    'llama.embedding_length': WIDTH,
    'llama.block_count': 1,
    'llama.feed_forward_length': WIDTH,
    'llama.attention.head_count': 1,
    'llama.attention.head_count_kv': 1,
    'tokenizer.ggml.bos_token_id': 1,
    'tokenizer.ggml.eos_token_id': 2,
  };
  const metadata = [
    entry('general.architecture', TYPE.text, text('llama')),
    ...Object.entries(sizes).map(([name, size]) => entry(name, TYPE.uint32, uint32(size))),
    entry('llama.attention.layer_norm_rms_epsilon', TYPE.float32, float32(1e-5)),
    entry('tokenizer.ggml.model', TYPE.text, text('llama')),
    entry('tokenizer.chat_template', TYPE.text, text(CHAT_TEMPLATE)),
    entry(
      'tokenizer.ggml.tokens',
      TYPE.list,
      list(
        TYPE.text,
        tokens.map(([token]) => text(token)),
      ),
    ),
    entry(
      'tokenizer.ggml.token_type',
      TYPE.list,
      list(
        TYPE.int32,
        tokens.map(([, type]) => uint32(type)),
      ),
    ),
  ];
  const square = ['attn_q', 'attn_k', 'attn_v', 'attn_output', 'ffn_gate', 'ffn_up', 'ffn_down'];
  const tensors: (readonly [string, readonly number[]])[] = [
    ['token_embd', [WIDTH, tokens.length]],
    ['output', [WIDTH, tokens.length]],
    ['output_norm', [WIDTH]],
    ['blk.0.attn_norm', [WIDTH]],
    ['blk.0.ffn_norm', [WIDTH]],
    ...square.map((name) => [`blk.0.${name}`, [WIDTH, WIDTH]] as const),
  ];

  let count = 0;
  const descriptions = tensors.map(([name, shape]) => {
    const offset = count * 4;
    count += shape.reduce((product, size) => product * size);
    const isFloat32 = uint32(0);
    return Buffer.concat([
      text(`${name}.weight`),
      uint32(shape.length),
      ...shape.map(uint64),
      isFloat32,
      uint64(offset),
    ]);
  });
  let seed = 7;
  const weights = Float32Array.from({ length: count }, () => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed / 2_147_483_647 - 0.5;
  });
  // All tokens share one strong feature, which makes a few bytes the likeliest, in this order. When
  // only some answers are allowed, as in a plan, the model therefore picks the assignments and
  // makes the second wait for the first.
  tokens.forEach((_, token) => {
    weights[token * WIDTH] = 100;
  });
  ['B', '1', 'n'].forEach((byte, rank) => {
    weights[(tokens.length + FIRST_BYTE + byte.charCodeAt(0)) * WIDTH] = 1000 / 2 ** rank;
  });
  weights[2 * tokens.length * WIDTH] = 1;
  const head = Buffer.concat([
    Buffer.from('GGUF'),
    uint32(3),
    uint64(tensors.length),
    uint64(metadata.length),
    ...metadata,
    ...descriptions,
  ]);
  const padding = Buffer.alloc((ALIGNMENT - (head.length % ALIGNMENT)) % ALIGNMENT);
  return Buffer.concat([head, padding, Buffer.from(weights.buffer)]);
}
