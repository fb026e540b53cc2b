import { BlockList, isIP } from 'node:net';

/**
 * The proxy through which an address is reached, if any. The environment is read as other programs read it, for which
 * administrators write it: a proxy without "http://", and whole domains and networks that need none.
 */
export function proxyFor(address: string, env: NodeJS.ProcessEnv = process.env): string | undefined {
  const named = (name: string) => (env[name] || env[name.toUpperCase()])?.trim();
  const { protocol } = new URL(address);
  const proxy = (protocol === 'https:' && named('https_proxy')) || named('http_proxy');
  if (!proxy || isLoopback(address) || isExempt(address, named('no_proxy') ?? '')) return undefined;
  return proxy.includes('://') ? proxy : `http://${proxy}`;
}

export function isLoopback(address: string): boolean {
  const { hostname } = new URL(address);
  return hostname === 'localhost' || hostname === '[::1]' || /^127\.\d+\.\d+\.\d+$/.test(hostname);
}

function isExempt(address: string, exceptions: string): boolean {
  const { hostname, port, protocol } = new URL(address);
  const host = hostname.replaceAll(/^\[|\]$/g, '');
  const places = [host, `${hostname}:${port || (protocol === 'https:' ? 443 : 80)}`];
  return exceptions
    .toLowerCase()
    .split(/[\s,]+/)
    .filter(Boolean)
    .some((exception) => {
      const domain = exception.replace(/^\*?\.?/, '');
      return !domain || isInNetwork(host, exception) || places.some((place) => `.${place}`.endsWith(`.${domain}`));
    });
}

/** A network is written as "10.0.0.0/8". */
function isInNetwork(host: string, exception: string): boolean {
  const [network = '', bits = ''] = exception.split('/');
  const version = isIP(host);
  if (!version || !bits || isIP(network) !== version || !(Number(bits) <= (version === 4 ? 32 : 128))) return false;
  const type = version === 4 ? 'ipv4' : 'ipv6';
  const list = new BlockList();
  list.addSubnet(network, Number(bits), type);
  return list.check(host, type);
}
