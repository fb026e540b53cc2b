/*
 * Builds whole mails as raw text or bytes, passes them to `mailText` and compares the complete
 * result, so the shown headers, blank lines and attachment notes all count. The cases go from
 * nested multiparts through charsets, transfer encodings and tag removal to the choice among
 * alternatives and mails within mails. No test depends on another.
 */
import { expect, test } from 'vitest';
import { mailText } from './mail-text.ts';

const base64 = (text: string) => Buffer.from(text).toString('base64');

test('A mail is read as its reader sees it', () => {
  // The subject is folded over two lines with an encoded word on each; the blank between them must
  // vanish. `Received` is there to be left out.
  const mail = [
    `From: =?utf-8?B?${base64('陈立')}?= <chen@muze.example>`,
    'Date: Tue, 6 May 2025 10:00:00 +0800',
    `Subject: =?utf-8?B?${base64('验收')}?=`,
    ` =?utf-8?B?${base64('报告')}?=`,
    'Received: from somewhere',
    'Content-Type: multipart/mixed; boundary="outer"',
    '',
    '--outer',
    'Content-Type: multipart/alternative; boundary=inner',
    '',
    '--inner',
    'Content-Type: text/plain; charset=utf-8',
    'Content-Transfer-Encoding: base64',
    '',
    base64('报告今天签好了。'),
    '--inner',
    'Content-Type: text/html; charset=utf-8',
    '',
    '<p>again</p>',
    '--inner--',
    '--outer',
    'Content-Type: application/pdf',
    "Content-Disposition: attachment; filename*=utf-8''%E6%8A%A5%E5%91%8A.pdf",
    'Content-Transfer-Encoding: base64',
    '',
    'AAAA',
    '--outer--',
  ];
  // The plain alternative wins as the first that isn't blank, so "again" must not appear.
  expect(mailText(Buffer.from(mail.join('\r\n')))).toBe(
    'From: 陈立 <chen@muze.example>\nDate: Tue, 6 May 2025 10:00:00 +0800\nSubject: 验收报告\n\n报告今天签好了。\n\n[Attachment: 报告.pdf]',
  );
});

test.each([
  ['text/plain; charset=gb2312', '8bit', Buffer.from([0xc4, 0xe3, 0xba, 0xc3]), '你好'],
  [
    'text/plain; charset=utf-8',
    'quoted-printable',
    Buffer.from('=C2=A3900,000 is due =\r\nnow.'),
    '£900,000 is due now.',
  ],
  [
    'text/html',
    '7bit',
    Buffer.from('<style>p{}</style><p>Rent&nbsp;is<br>due &amp; payable</p>'),
    'Rent is\ndue & payable',
  ],
])('%s in %s', (type, encoding, body, expected) => {
  // The body is appended as bytes: passed through a string, 0xc4 would be encoded anew as UTF-8.
  const head = `Content-Type: ${type}\nContent-Transfer-Encoding: ${encoding}\n\n`;
  expect(mailText(Buffer.concat([Buffer.from(head), body]))).toBe(expected);
});

// Without any ">", the repeated "<style " stays as literal text; the repeated "<!-- " is one
// comment that ends at the only "-->".
test.each([
  ['<head><title>RE:</title><!-- <p>no</p> --></head><p>3 < 5</p><STYLE>p>a{}</STYLE>Yes', '3 < 5\nYes'],
  ['<style '.repeat(300_000), '<style '.repeat(300_000).trim()],
  [`${'<!-- '.repeat(300_000)}-->Yes`, 'Yes'],
])('Tags are left out at once, whatever they are: %.30s', (html, expected) => {
  expect(mailText(Buffer.from(`Content-Type: text/html\n\n${html}`))).toBe(expected);
});

test.each([
  ['See the lease.', 'See the lease.\n\n[Attachment: lease.pdf]'],
  ['', 'As agreed.\n\n[Attachment: lease.pdf]'],
])('A mail that says “%s” as plain text and more as a page', (plain, expected) => {
  // Marked `inline`, yet named as an attachment, because its type is neither text nor a message.
  const file = 'Content-Type: application/pdf\nContent-Disposition: inline; filename=lease.pdf\n\nAAAA';
  const page = `Content-Type: multipart/mixed; boundary=b\n\n--b\nContent-Type: text/html\n\n<p>As agreed.</p>\n--b\n${file}\n--b--`;
  const mail = `Content-Type: multipart/alternative; boundary=a\n\n--a\nContent-Type: text/plain\n\n${plain}\n--a\n${page}\n--a--\n`;
  expect(mailText(Buffer.from(mail))).toBe(expected);
});

test('A mail that came with another one is read, and a letter that two parts of its subject share', () => {
  const subject = Buffer.from('租金');
  // Each character takes three bytes in UTF-8, so the cut after four falls inside the second one;
  // the bytes must be joined before they are decoded.
  const words = [subject.subarray(0, 4), subject.subarray(4)].map((part) => `=?utf-8?B?${part.toString('base64')}?=`);
  const old = 'Content-Type: message/rfc822\nContent-Disposition: attachment; filename=old.eml\n\nFrom: x\n\nPay.';
  const mail = `Subject: ${words.join('\r\n ')}\nContent-Type: multipart/mixed; boundary=a\n\n--a\n${old}\n--a--\n`;
  expect(mailText(Buffer.from(mail))).toBe('Subject: 租金\n\nFrom: x\n\nPay.');
});

test('A mail whose alternatives are missing is still a mail', () => {
  // Splitting at the closing boundary leaves no parts, so no alternative is found and the text is
  // empty.
  const mail = 'Subject: Rent\nContent-Type: multipart/alternative; boundary=b\n\n--b--\n';
  expect(mailText(Buffer.from(mail))).toBe('Subject: Rent');
});
