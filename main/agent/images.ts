import { MAX_IMAGE_LENGTH, MAX_IMAGES, PNG_PREFIX } from '../../messages/agent.ts'

export const imageData = (address: string): string => address.slice(address.indexOf(',') + 1)

const isValid = (image: unknown): image is string =>
  typeof image === 'string' &&
  image.length <= MAX_IMAGE_LENGTH &&
  image.startsWith(PNG_PREFIX) &&
  /^[A-Za-z\d+/]+=*$/.test(imageData(image))

/** The first few PNG data addresses among what came with a task. */
export const validImages = (images: unknown): string[] =>
  Array.isArray(images) ? images.filter(isValid).slice(0, MAX_IMAGES) : []
