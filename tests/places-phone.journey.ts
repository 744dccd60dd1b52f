/*
 * Walks the places of all features on a phone, in Russian.
 */
import { walkPlaces } from './places.ts'

walkPlaces({ device: 'phone', locale: 'ru' })
