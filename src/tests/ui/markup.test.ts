import assert from 'node:assert/strict';
import { test } from 'node:test';
import { html } from '../../public/ui/markup.js';

test('every value is escaped, and only markup passes as markup', () => {
  const hostile = '<img src=x onerror="alert(1)">\'&';
  assert.equal(
    String(html`<a title="${hostile}">${html`<b>${hostile}</b>`}${[1, null, html`<i></i>`]}</a>`),
    '<a title="&lt;img src=x onerror=&quot;alert(1)&quot;&gt;&#39;&amp;">' +
      '<b>&lt;img src=x onerror=&quot;alert(1)&quot;&gt;&#39;&amp;</b>1<i></i></a>',
  );
  // A record can carry any JSON value, also one that is shaped like markup.
  const forged = JSON.parse('{"toString":"<b>","text":"<script>"}') as unknown as string;
  assert.equal(
    String(html`${forged}`),
    '{&quot;toString&quot;:&quot;&lt;b&gt;&quot;,&quot;text&quot;:&quot;&lt;script&gt;&quot;}',
  );
});
