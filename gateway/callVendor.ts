import { describeFault, postToModel, proxyRefusal } from '../server/shared/outside/index.ts';
import { GatewayError } from './models.ts';

/** One request to a vendor; it fails with a sentence for the user when the vendor can't be reached. */
export async function callVendor(address: string, options: Parameters<typeof postToModel>[1]) {
  const url = URL.parse(address);
  if (!url) throw new GatewayError(404, 'The model’s base URL is no web address');
  try {
    return await postToModel(url, options);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ERR_INVALID_CHAR') {
      throw new GatewayError(401, 'The API key or a header holds a character that can’t be sent');
    }
    throw new GatewayError(proxyRefusal(error) ?? 502, describeFault(error, url.host));
  }
}
